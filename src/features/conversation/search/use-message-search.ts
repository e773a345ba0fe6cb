import { useFocusEffect } from '@react-navigation/native';
import { useCallback, useEffect, useState } from 'react';
import type { ChatState } from '@/chat/store/chat-state';
import { useChatStore, useChatStoreApi } from '@/chat/store/chat-store';
import { TypedQuestion } from '@/data/search/typed-question';
import { type SearchKind, useLazySearch } from '@/data/search/use-lazy-search';
import { useDatabase } from '@/data/use-database';
import { watchMessages } from '@/data/watched-query';
import { onBack } from '@/platform/screen/back';
import { useSight } from '@/platform/screen/sight';

const KINDS: SearchKind[] = ['messages'];

/** Searches the open conversation. The best hit is shown at once; `source` is where the reader comes from. */
export function useMessageSearch(conversationId: string, source?: string) {
  const { powerSync, messagesRepo } = useDatabase();
  const store = useChatStoreApi();
  const [isSearchActive, setSearchActive] = useState(source === 'search');
  /** The question that was answered last; the hits belong to it. */
  const [answered, setAnswered] = useState('');
  const messageSearchResults = useChatStore((state) => state.messageSearchResults);
  const messageSearchIndex = useChatStore((state) => state.messageSearchIndex);
  useLazySearch(KINDS);

  const [question] = useState(
    () =>
      new TypedQuestion(async (text, isWanted) => {
        const query = text.trim();
        const hits = query ? await messagesRepo.searchMessages(query, conversationId) : [];
        if (!isWanted()) return;
        const { setMessageSearchResults, setScrollToMessage } = store.getState();
        setMessageSearchResults(hits.length ? hits : null);
        setAnswered(query);
        if (hits[0]) setScrollToMessage(hits[0].id);
      }),
  );
  useEffect(
    () => () => {
      question.drop();
      // The store has one list of hits for all conversations: the next search would show these as its own.
      store.getState().setMessageSearchResults(null);
    },
    [question, store],
  );

  const { untilSeen } = useSight();
  const hasHits = messageSearchResults !== null;
  useEffect(() => {
    if (!hasHits) return;
    return watchMessages(powerSync, untilSeen, async () => {
      const hits = store.getState().messageSearchResults;
      const stored = await messagesRepo.getMessagesByIds((hits ?? []).map(({ id }) => id));
      const texts = new Map(stored.map(({ id, content }) => [id, content]));
      store.getState().dropSearchResults(hits, new Set((hits ?? []).flatMap(({ id }) => (texts.get(id) ? [] : id))));
    });
  }, [hasHits, powerSync, untilSeen, messagesRepo, store]);

  const closeSearch = useCallback(() => {
    question.drop();
    setSearchActive(false);
    setAnswered('');
    store.getState().setMessageSearchResults(null);
  }, [question, store]);

  useFocusEffect(
    useCallback(() => {
      if (!isSearchActive) return;
      return onBack(() => {
        closeSearch();
        return true;
      });
    }, [isSearchActive, closeSearch]),
  );

  // The search covers the composer, so it closes when a reply or an edit begins.
  useEffect(() => {
    if (!isSearchActive) return;
    const begun = (state: ChatState) => state.composerEditContext[conversationId] ?? state.composerReplyContext[conversationId];
    return store.subscribe((state, before) => {
      if (begun(state) && begun(state) !== begun(before)) closeSearch();
    });
  }, [isSearchActive, closeSearch, store, conversationId]);

  // The details screen sets this flag and goes back to this screen.
  useFocusEffect(
    useCallback(() => {
      const { shouldTriggerSearch, setShouldTriggerSearch } = store.getState();
      if (!shouldTriggerSearch) return;
      setSearchActive(true);
      setShouldTriggerSearch(false);
    }, [store]),
  );

  const { nextSearchResult, previousSearchResult } = store.getState();
  return {
    isSearchActive,
    messageSearchResults,
    messageSearchIndex,
    hasNoHits: answered !== '' && !messageSearchResults,
    handleSearch: question.type,
    openSearch: useCallback(() => setSearchActive(true), []),
    closeSearch,
    nextSearchResult,
    previousSearchResult,
  };
}
