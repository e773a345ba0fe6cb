/*
 * Turns typed text into a list of archived conversations held in React state. Text goes through
 * one `TypedQuestion` that lives as long as the component, and its answer reads repository and
 * user from a scope object refreshed after each render.
 */
import { useEffect, useState } from 'react';
import type { StoredConversations } from '@/data/conversations/stored-conversations';
import type { ConversationHit } from '@/data/search/conversation-search';
import { TypedQuestion } from '@/data/search/typed-question';
import { type SearchKind, useLazySearch } from '@/data/search/use-lazy-search';

const KINDS: SearchKind[] = ['conversations'];
const LIMIT = 50;
const IDLE = { isSearchActive: false, searchResults: [] as ConversationHit[], searchQuery: '' };

type Scope = { conversationsRepo: Pick<StoredConversations, 'searchConversations'>; userId: string | undefined };

/** Searches the archived conversations as somebody types. */
export function useConversationSearch({ conversationsRepo, userId }: Scope) {
  const [state, setState] = useState(IDLE);
  useLazySearch(KINDS);
  const [question] = useState(() => {
    const scope: { current?: Scope } = {};
    const asked = new TypedQuestion(async (searchQuery, isWanted) => {
      const { current } = scope;
      // Blank text or a missing user ends the search without asking the repository, yet keeps the
      // text as typed.
      if (!searchQuery.trim() || !current?.userId) return setState({ ...IDLE, searchQuery });
      const searchResults = await current.conversationsRepo.searchConversations(searchQuery, current.userId, LIMIT, true);
      // Checked after the wait, since newer text may have come meanwhile.
      if (isWanted()) setState({ isSearchActive: true, searchResults, searchQuery });
    });
    return Object.assign(asked, { scope });
  });
  useEffect(() => {
    question.scope.current = { conversationsRepo, userId };
  });
  useEffect(() => question.drop, [question]);

  const clearSearch = () => {
    // Dropped first, so that an answer still under way can't refill the emptied state.
    question.drop();
    setState(IDLE);
  };
  return { ...state, handleSearch: question.type, clearSearch };
}
