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
    nextSearchResult: step(1),
    previousSearchResult: step(-1),
  };
}
