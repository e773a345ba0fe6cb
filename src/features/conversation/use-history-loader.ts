import { useCallback, useRef, useState } from 'react';
import { useChatStoreApi } from '@/chat/chat-store';
import { mergeMessages } from '@/chat/merge-messages';
import { WINDOW } from '@/chat/message-actions';
import { useDatabase } from '@/data/use-database';
import { log } from '@/platform/log';
import { MOST_HELD, readWindow, shorten, writeWindow } from './message-window';

export const PAGE = 40;

/** Loads the older messages of a conversation into its window, page by page, until there are none. */
export function useHistoryLoader(conversationId: string) {
  const { messagesRepo } = useDatabase();
  const store = useChatStoreApi();
  const [isLoading, setIsLoading] = useState(false);
  const [fetchNextPage, setFetchNextPage] = useState(() => {
    // A window that was closed with fewer messages than it may keep held all of them.
    const held = readWindow(store, conversationId).messages.length;
    return !held || held >= WINDOW;
  });
  // Seen by a second call that comes before the first one has drawn anything.
  const isInFlight = useRef(false);

  const loadHistory = useCallback(async () => {
    const held = readWindow(store, conversationId);
    const oldest = held.messages.at(-1);
    if (!messagesRepo || !oldest || !fetchNextPage || isInFlight.current) return;
    isInFlight.current = true;
    setIsLoading(true);
    // At once, not together with the new page: the list loses its place when as many rows go as come.
    if (held.messages.length > MOST_HELD) writeWindow(store, conversationId, shorten(held, 'atOldest'));
    try {
      // The message itself says where the page ends: others may have been written at the same moment.
      const page = await messagesRepo.getMessagesByConversation(conversationId, PAGE, oldest);
      const { messages, end } = readWindow(store, conversationId);
      // The reader may have gone elsewhere meanwhile.
      if (messages.at(-1)?.id !== oldest.id) return;
      if (page.length) {
        const { setHasLoadedHistory, setIsUserScrolledUp } = store.getState();
        writeWindow(store, conversationId, { messages: mergeMessages(messages, page), end });
        setHasLoadedHistory(conversationId, true);
        setIsUserScrolledUp(conversationId, true);
      } else setFetchNextPage(false);
    } catch (failure) {
      log.error('Failed to load history:', failure);
    } finally {
      isInFlight.current = false;
      setIsLoading(false);
    }
  }, [conversationId, messagesRepo, store, fetchNextPage]);

  return { loadHistory, isLoading, fetchNextPage, setFetchNextPage };
}
