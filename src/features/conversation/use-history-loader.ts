import { useCallback, useEffect, useRef, useState } from 'react';
import { useDatabase } from '@/data/sync-provider';
import { useChatStoreApi } from '@/messaging/chat-store/chat-store';
import { log } from '@/platform/log';
import { addOlder, readWindow, writeWindow } from './message-window';

export const PAGE = 40;

/** Loads the older messages of a conversation into its window, page by page, until there are none. */
export function useHistoryLoader(conversationId: string) {
  const { messagesRepo } = useDatabase();
  const store = useChatStoreApi();
  const [isLoading, setIsLoading] = useState(false);
  const [fetchNextPage, setFetchNextPage] = useState(true);
  // Seen by a second call that comes before the first one has drawn anything.
  const loading = useRef<string>(undefined);

  useEffect(() => {
    loading.current = undefined;
    setIsLoading(false);
    setFetchNextPage(Boolean(conversationId));
  }, [conversationId]);

  const loadHistory = useCallback(async () => {
    const oldest = readWindow(store, conversationId).messages.at(-1);
    if (!messagesRepo || !oldest || !fetchNextPage || loading.current === conversationId) return;
    loading.current = conversationId;
    setIsLoading(true);
    try {
      // The message itself says where the page ends: others may have been written at the same moment.
      const page = await messagesRepo.getMessagesByConversation(conversationId, PAGE, oldest);
      const held = readWindow(store, conversationId);
      // The reader may have gone elsewhere meanwhile.
      if (held.messages.at(-1)?.id !== oldest.id) return;
      if (page.length) {
        const { setHasLoadedHistory, setIsUserScrolledUp } = store.getState();
        writeWindow(store, conversationId, addOlder(held, page));
        setHasLoadedHistory(conversationId, true);
        setIsUserScrolledUp(conversationId, true);
      } else if (loading.current === conversationId) setFetchNextPage(false);
    } catch (failure) {
      log.error('Failed to load history:', failure);
    } finally {
      if (loading.current === conversationId) {
        loading.current = undefined;
        setIsLoading(false);
      }
    }
  }, [conversationId, messagesRepo, store, fetchNextPage]);

  return { loadHistory, isLoading, fetchNextPage, setFetchNextPage };
}
