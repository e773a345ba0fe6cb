type To = { x?: number; y: number; animated?: boolean };
type Scroller = Omit<HTMLElement, 'scrollTo'> & { scrollTo(to: To): void; scrollToEnd(to?: { animated?: boolean }): void };

/**
 * When rows come or go above what is on screen, the list scrolls on by their height. It reckons from the offset that it heard of last,
 * which throws somebody back who is scrolling; and by then the page may have cut the offset to the new height. So the difference is
 * added to the offset that the reader saw last. The list's other calls of `scrollTo` name both directions.
 */
export function correctFromWhereItIs(scroller: unknown, lastOffset: () => number) {
  const element = scroller as Scroller;
  const scrollTo = element.scrollTo.bind(element);
  const scrollToEnd = element.scrollToEnd.bind(element);
  let seen = element.scrollTop;
  const look = () => {
    seen = element.scrollTop;
  };
  // Before the list hears of it: its answer may already be such a correction.
  element.addEventListener('scroll', look, { capture: true, passive: true });
  element.scrollTo = (to) => {
    if ('x' in to) scrollTo(to);
    else element.scrollTop = seen + to.y - lastOffset();
    look();
  };
  element.scrollToEnd = (to) => {
    scrollToEnd(to);
    look();
  };
}
