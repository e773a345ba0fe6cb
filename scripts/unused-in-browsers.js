// Takes the place of what some packages make at every start of the page and no screen uses: a check of versions that the lock file
// already fixes, and protocols over the curve that Mivra doesn't speak.
const nothing = () => ({ ok: true });
module.exports = Object.assign(nothing, { createFROST: nothing, createOPRF: nothing });
