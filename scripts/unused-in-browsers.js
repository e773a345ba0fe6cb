// Takes the place of what a package makes at every start of the page and no screen uses: protocols over the curve that Mivra doesn't speak.
const nothing = () => ({});
module.exports = { createFROST: nothing, createOPRF: nothing };
