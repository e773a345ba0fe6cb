import type { ListRows } from './list-anchor.types';

/** Phones move a list with what comes or goes above by themselves. */
export const anchorList = (_scroller: unknown, _rows: ListRows) => () => {};

/** The list knows its offset from the system. */
export const scrollOffset = (_scroller: unknown, told: number) => told;
