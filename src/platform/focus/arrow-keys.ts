/** The left and right arrow keys as steps. Gives back the function that ends it. Phones have none. */
export const onArrowKeys =
  (_step: (by: 1 | -1) => void): (() => void) =>
  () => {};
