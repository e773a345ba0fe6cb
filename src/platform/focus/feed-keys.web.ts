import { useEffect } from 'react';

/** From top to bottom; a list keeps its rows in any order. */
const articlesOf = (feed: Element) =>
  [...feed.querySelectorAll<HTMLElement>('[role=article]')]
    .map((article) => ({ article, box: article.getBoundingClientRect() }))
    .filter(({ box }) => box.height > 0)
    .sort((a, b) => a.box.top - b.box.top);

/** In a feed the arrow keys go from one article to the next; from the feed itself they come in at the last one that is seen. */
export function useFeedKeys() {
  useEffect(() => {
    const move = (event: KeyboardEvent) => {
      const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
      const target = event.target as Element;
      const feed = target.closest('[role=feed]');
      if (!step || !feed || event.defaultPrevented || !target.matches('[role=feed], [role=article]')) return;
      const articles = articlesOf(feed);
      const { bottom } = feed.getBoundingClientRect();
      const at = articles.findIndex(({ article }) => article === target);
      const next = at < 0 ? articles.findLast(({ box }) => box.bottom <= bottom + 1) : articles[at + step];
      if (!next) return;
      event.preventDefault();
      next.article.focus({ preventScroll: true });
      next.article.scrollIntoView({ block: 'nearest' });
    };
    document.addEventListener('keydown', move);
    return () => document.removeEventListener('keydown', move);
  }, []);
}
