// Takes the place of what some packages load at every start of the page and no screen uses: protocols over the curve that Mivra doesn't
// speak, the database itself (it runs in a thread, whose script is a file of its own), the tables of another kind of database, pictures made
// of a few letters, lists that move, a header's search, older kinds of ids, arithmetic with colours (the tabs name theirs), measurements,
// queries that a server has answered while it drew the page, sums for a cipher that browsers have themselves, and the hooks and attachments
// of packages from which we take other things.
module.exports = {
  createFROST: () => ({}),
  createOPRF: () => ({}),
  createHasher: () => ({}),
  isPgEnum: () => false,
  PrimaryKeyBuilder: Object.assign(function nothing() {}, { [Symbol.for('drizzle:entityKind')]: 'PgPrimaryKeyBuilder' }),
  useBlurhash: () => [null, false],
  thumbHashStringToDataURL: () => undefined,
};
