/** Phones move a list with its contents by themselves. */
export const correctFromWhereItIs = (_scroller: unknown, _lastOffset: () => number) => {};
