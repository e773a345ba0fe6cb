import { useDeferredValue, useEffect, useMemo } from 'react';
import { useUnifiedHomeSearch } from '@/data/home-search';
import { useDatabase } from '@/data/use-database';
import { useHomeSearchText } from '@/navigation/home-search';
import type { ConversationWithNotifications } from './home-conversations';
import { buildSearchList } from './home-list';

const setText = (text: string) => useHomeSearchText.setState({ text });

type Listed = { items: ConversationWithNotifications[]; byId: Map<string, ConversationWithNotifications>; userId: string | undefined };

/** The search field over the listed conversations and their messages. `hits` is null while nothing is searched. */
export function useHomeSearch({ items, byId, userId }: Listed) {
  const { conversationsRepo, messagesRepo } = useDatabase();
  const text = useHomeSearchText((state) => state.text);
  const deferredText = useDeferredValue(text);
  const search = useUnifiedHomeSearch({
    conversationsRepo,
    messagesRepo,
    userId,
    allowedConversationIds: useMemo(() => items.map(({ id }) => id), [items]),
    conversationPrimaryTextById: useMemo(() => Object.fromEntries(items.map(({ id, name }) => [id, name])), [items]),
  });
  const { handleSearch, clearSearch, isSearchActive, searchQuery, conversationResults, messageResults, orderedSections } = search;
  useEffect(() => handleSearch(deferredText), [handleSearch, deferredText]);

  const query = searchQuery.trim();
  const hits = useMemo(
    () => (isSearchActive && query ? buildSearchList({ conversationResults, messageResults, orderedSections }, byId) : null),
    [isSearchActive, query, conversationResults, messageResults, orderedSections, byId],
  );
  const clear = () => {
    setText('');
    clearSearch();
  };
  return { text, setText, clear, query, hits };
}
