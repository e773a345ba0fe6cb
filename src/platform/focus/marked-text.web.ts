import { useEffect } from 'react';

/** A list keeps its rows in any order, and a browser marks and copies them in that. Whoever begins to mark finds them as they are seen. */
function putInOrder(feed: Element) {
  const isRow = (element: Element) => element.querySelector(':scope > [id]') !== null;
  const rows = [...feed.querySelectorAll('[role=article]')].flatMap((article) => {
    let row: Element | null = article;
    while (row && row !== feed && !isRow(row)) row = row.parentElement;
    return row && row !== feed ? row : [];
  });
  const places = new Map(rows.map((row) => [row, row.getBoundingClientRect().top]));
  const sorted = [...places.keys()].sort((a, b) => (places.get(a) ?? 0) - (places.get(b) ?? 0));
  const now = document.activeElement;
  let last: Element | undefined;
  for (const row of sorted) {
    // Only what stands before its forerunner is moved.
    if (last && !(last.compareDocumentPosition(row) & Node.DOCUMENT_POSITION_FOLLOWING)) last.after(row);
    last = row;
  }
  if (now instanceof HTMLElement && document.activeElement !== now) now.focus({ preventScroll: true });
}

export function useMarking() {
  useEffect(() => {
    const begin = ({ target, pointerType, button }: PointerEvent) => {
      const feed = pointerType === 'mouse' && button === 0 && (target as Element).closest('[role=feed]');
      if (feed) putInOrder(feed);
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
