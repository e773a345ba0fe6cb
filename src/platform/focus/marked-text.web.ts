import { useEffect } from 'react';

/**
 * A list keeps its rows in any order, and a browser marks and copies them in that. Whoever begins to mark finds them as they are seen. The
 * row that is pressed stays where it is, and the others move about it: a browser forgets the click on what is moved.
 */
function putInOrder(feed: Element, pressed: Element) {
  const isRow = (element: Element) => element.querySelector(':scope > [id]') !== null;
  const rows = [...feed.querySelectorAll('[role=article]')].flatMap((article) => {
    let row: Element | null = article;
    while (row && row !== feed && !isRow(row)) row = row.parentElement;
    return row && row !== feed ? row : [];
  });
  const places = new Map(rows.map((row) => [row, row.getBoundingClientRect().top]));
  const sorted = [...places.keys()].sort((a, b) => (places.get(a) ?? 0) - (places.get(b) ?? 0));
  const fixed = sorted.findIndex((row) => row.contains(pressed));
  if (fixed < 0) return;
  const now = document.activeElement;
  const isBefore = (one: Element, other: Element) => Boolean(one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING);
  const above = sorted.slice(0, fixed).reverse();
  const below = sorted.slice(fixed + 1);
  let next = sorted[fixed] as Element;
  for (const row of above) {
    if (!isBefore(row, next)) next.before(row);
    next = row;
  }
  let last = sorted[fixed] as Element;
  for (const row of below) {
    if (!isBefore(last, row)) last.after(row);
    last = row;
  }
  if (now instanceof HTMLElement && document.activeElement !== now) now.focus({ preventScroll: true });
}

export function useMarking() {
  useEffect(() => {
    const begin = ({ target, pointerType, button }: PointerEvent) => {
      const feed = pointerType === 'mouse' && button === 0 && (target as Element).closest('[role=feed]');
      if (feed) putInOrder(feed, target as Element);
    };
    document.addEventListener('pointerdown', begin, true);
    return () => document.removeEventListener('pointerdown', begin, true);
  }, []);
}

export function markedIn(id: string) {
  const marked = getSelection();
  const element = document.getElementById(id);
  return marked && element && !marked.isCollapsed && marked.containsNode(element, true) ? marked.toString().trim() : '';
}
