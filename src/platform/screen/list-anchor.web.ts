import type { ListRows } from './list-anchor.types';

type To = { x?: number; y: number; animated?: boolean };
type Scroller = Omit<HTMLElement, 'scrollTo'> & { scrollTo(to: To): void; scrollToEnd(to?: { animated?: boolean }): void };

/** Where the page really is. The list goes by what it was told last, and begins with a guess. One that has left the page stands still. */
export const scrollOffset = (scroller: unknown, told: number) => (scroller as HTMLElement | null)?.scrollTop ?? told;

/**
 * Keeps what a reader sees where it is while rows come, go or change their height above. Gives the function to be called whenever the
 * rows have found their places.
 *
 * The list does so too, but reckons from the offset that it heard of last. Somebody who is scrolling would be thrown back, and by then
 * the page may have cut the offset to a new height. So its own corrections, which name one direction only, are left out.
 */
export function anchorList(scroller: unknown, rows: ListRows): () => void {
  const element = scroller as Scroller;
  const scrollTo = element.scrollTo.bind(element);
  const scrollToEnd = element.scrollToEnd.bind(element);
  let seen = { offset: 0, row: undefined as string | undefined, top: 0 };
  const look = () => {
    const offset = element.scrollTop;
    const row = rows.at(offset);
    seen = { offset, row, top: row === undefined ? 0 : (rows.topOf(row) ?? 0) };
  };
  // Before the list hears of it: what it does then may already be such a change.
  element.addEventListener('scroll', look, { capture: true, passive: true });
  element.scrollTo = (to) => {
    if (!('x' in to)) return;
    scrollTo(to);
    look();
  };
  element.scrollToEnd = (to) => {
    scrollToEnd(to);
    look();
  };
  return () => {
    const top = seen.row === undefined ? undefined : rows.topOf(seen.row);
    if (top !== undefined && top !== seen.top) element.scrollTop = seen.offset + top - seen.top;
  };
}
