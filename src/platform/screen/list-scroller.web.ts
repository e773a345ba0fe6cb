import type { ListScroller, ScrolledList } from './list-scroller.types';

export type { ListScroller } from './list-scroller.types';

/** For so long after a change of its rows the list hears of no movement. */
const DEAF_MS = 120;

const isStill = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

export function listScroller(view: unknown, { moved, resized }: ScrolledList): ListScroller {
  const element = view as HTMLElement;
  let offset = element.scrollTop;
  let isCovered = false;
  let reminder: ReturnType<typeof setTimeout>;
  // The list's own corrections go by the offset that it heard of last: somebody who is scrolling would be thrown back.
  Object.assign(element, { scrollTo: () => {}, scrollToEnd: () => {} });
  element.style.setProperty('overflow-anchor', 'none');

  const look = () => {
    if (isCovered || !element.clientHeight) return;
    offset = element.scrollTop;
    moved();
  };
  // Before the list hears of it: what it does then may already move its rows.
  element.addEventListener('scroll', look, { capture: true, passive: true });
  new ResizeObserver(() => {
    const wasCovered = isCovered;
    isCovered = !element.clientHeight;
    if (isCovered) return;
    // Not every browser knows where a covered page stood.
    if (wasCovered) element.scrollTop = offset;
    resized();
  }).observe(element);

  return {
    height: () => element.clientHeight,
    offset: () => element.scrollTop,
    scrollTo(top, isSmooth = false) {
      element.scroll({ top, behavior: isSmooth && !isStill() ? 'smooth' : 'instant' });
      if (isSmooth) return;
      offset = element.scrollTop;
      clearTimeout(reminder);
      reminder = setTimeout(() => element.dispatchEvent(new Event('scroll')), DEAF_MS);
    },
    keepsRows: false,
  };
}
