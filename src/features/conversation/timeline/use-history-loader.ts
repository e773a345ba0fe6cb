import { useCallback, useEffect, useRef, useState } from 'react';
import { isClearing } from '@/api/notifications/conversation-notices';
import { useGetSilentNotificationsByConversationQuery } from '@/api/notifications/notification-operations';
import { keepNotices } from '@/api/notifications/notifications-store';
import { graphqlNotificationClient } from '@/api/requests/graphql-client';
import { mergeMessages } from '@/chat/merge-messages';
import { hasOlderMessages, MOST_HELD, readWindow, shorten, writeWindow } from '@/chat/message-window';
import { useChatStore, useChatStoreApi } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { wait } from '@/platform/basics/clock';
import { features } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';

export const PAGE = 40;
const FRAME_MS = 16;

/** Who came and left, and what was pinned, as far as the notification service knows. */
function useSilentNotices(conversationID: string) {
  const { data, isLoading } = useGetSilentNotificationsByConversationQuery(
    graphqlNotificationClient,
    { conversationID },
    // Not cached: a cached answer would bring back the notices of a chat that has been cleared.
    { enabled: features.notificationService && conversationID !== '', gcTime: 0 },
  );
  const told = data?.GetSilentNotificationsByConversation;
  useEffect(() => {
    if (told && !isClearing(conversationID)) keepNotices(conversationID, told);
  }, [told, conversationID]);
  return isLoading;
}

/** Loads the older messages of a conversation into its window, page by page, until there are none. */
export function useHistoryLoader(conversationId: string) {
  const { messagesRepo } = useDatabase();
  const store = useChatStoreApi();
  const silentNotificationsLoading = useSilentNotices(conversationId);
  const [isLoading, setIsLoading] = useState(false);
  const fetchNextPage = useChatStore((state) => hasOlderMessages(state, conversationId));
  const setFetchNextPage = useCallback(
    (isWanted: boolean) => store.getState().setHasMoreMessages(conversationId, isWanted),
    [store, conversationId],
  );
  // A ref, not state: a second call may come before the next render, and must not load the same page twice.
  const isInFlight = useRef(false);

  const loadHistory = useCallback(async () => {
    const held = readWindow(store, conversationId);
    const oldest = held.messages.at(-1);
    if (!messagesRepo || !oldest || !hasOlderMessages(store.getState(), conversationId) || isInFlight.current) return;
    isInFlight.current = true;
    setIsLoading(true);
    // In a render of its own. Where one render removes as many rows as it adds, the list loses its scroll position.
    if (held.messages.length > MOST_HELD) writeWindow(store, conversationId, shorten(held, 'atOldest'));
    try {
      // Paged by date and id: several messages may have the same date, and a page may end between them.
      const page = await messagesRepo.getMessagesByConversation(conversationId, PAGE, oldest);
      const { setHasLoadedHistory } = store.getState();
      let last = oldest;
      // Half a page a frame: a whole one would block the page for too long, most of all while the conversation opens.
      for (const half of [page.slice(0, PAGE / 2), page.slice(PAGE / 2)]) {
        const { messages, end } = readWindow(store, conversationId);
        // Race: the window may have been placed elsewhere meanwhile.
        if (messages.at(-1)?.id !== last.id) return;
        if (!page.length) return setFetchNextPage(false);
        writeWindow(store, conversationId, { messages: mergeMessages(messages, half), end });
        setHasLoadedHistory(conversationId, true);
        last = half.at(-1) ?? last;
        await wait(FRAME_MS);
      }
    } catch (failure) {
      log.error('Failed to load history:', failure);
    } finally {
      isInFlight.current = false;
      setIsLoading(false);
    }
  }, [conversationId, messagesRepo, store, setFetchNextPage]);

  return { loadHistory, isLoading, fetchNextPage, setFetchNextPage, silentNotificationsLoading };
}
