import type { Change, ChatState } from './chat-state';

/** Stepping through the hits of a search in the open conversation. Each step asks the list to scroll there. */
export function searchActions(set: Change<ChatState>) {
  const step = (by: 1 | -1) => () =>
    set((state) => {
      const hits = state.messageSearchResults;
      if (!hits?.length) return state;
      const messageSearchIndex = (state.messageSearchIndex + by + hits.length) % hits.length;
      const hit = hits[messageSearchIndex];
      return hit ? { messageSearchIndex, scrollToMessage: hit.id } : { messageSearchIndex };
    });

  return {
    setMessageSearchResults: (messageSearchResults: ChatState['messageSearchResults']) =>
      set({ messageSearchResults, messageSearchIndex: 0 }),
    /** Leaves the hits out that have been deleted. Those of a newer search stay. */
    dropSearchResults: (hits: ChatState['messageSearchResults'], gone: Set<string>) =>
      set((state) => {
        if (!hits || hits !== state.messageSearchResults || !gone.size) return state;
        const isLeft = ({ id }: { id: string }) => !gone.has(id);
        const left = hits.filter(isLeft);
        const before = hits.slice(0, state.messageSearchIndex).filter(isLeft).length;
        return { messageSearchResults: left.length ? left : null, messageSearchIndex: before % (left.length || 1) };
      }),
    nextSearchResult: step(1),
    previousSearchResult: step(-1),
  };
}
