/*
 * Gathers messages and notices from their stores and turns them into one timeline with
 * `buildTimeline`. Until the conversation has been read, a page kept from earlier is merged into
 * the window; afterwards the window alone counts and the kept page is dropped. The result is
 * memoized, so it is rebuilt only when one of its inputs changes.
 */
import { useEffect, useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { idOf, useNotificationsStore } from '@/api/notifications/notifications-store';
import { mergeMessages } from '@/chat/merge-messages';
import { shownMessages } from '@/chat/message-window';
import { EMPTY_ARRAY } from '@/chat/store/chat-state';
import { useChatStore, useMessages, useUser } from '@/chat/store/chat-store';
import { dropLastPage, lastPage } from './last-page';
import { isAboutEarlier, shouldDisplayNotification } from './system-notices';
import { buildTimeline, type TimelineEntry } from './timeline';
import { useToday } from './use-today';

/** Everything that the conversation's list shows, newest first. `hasOlder` says that older messages are still to be loaded. */
export function useConversationTimeline(conversationId?: string, unreadMessageId?: string | null, hasOlder = false): TimelineEntry[] {
  const window = useMessages(conversationId);
  // Compared with `undefined` because `false` is an answer too: the conversation was read and has
  // nothing older.
  const isRead = useChatStore((state) => state.hasMoreMessages[conversationId ?? ''] !== undefined);
  const userId = useUser()?.id;
  const end = useChatStore((state) => state.windowEnds[conversationId ?? '']);
  const notices = useNotificationsStore(
    useShallow(({ notifications }) =>
      notifications.filter((notice) => idOf(notice, 'conversation') === conversationId && shouldDisplayNotification(notice)),
    ),
  );
  // Used only as a dependency below: "Today" and "Yesterday" are worked out from the clock, which
  // `useMemo` can't see.
  const today = useToday();
  useEffect(() => {
    if (isRead) dropLastPage();
  }, [isRead]);
  return useMemo(() => {
    if (!conversationId) return EMPTY_ARRAY;
    const kept = isRead ? EMPTY_ARRAY : lastPage(userId, conversationId);
    const messages = kept.length ? mergeMessages(window, kept) : shownMessages(window, end);
    // Without any message the whole screen says where they are.
    const told = messages.length ? notices : notices.filter((notice) => !isAboutEarlier(notice));
    // A window with an `end` doesn't reach the newest message, so notices later than its newest
    // one are held back.
    return buildTimeline(conversationId, { messages, notices: told, unreadMessageId, hasOlder, hasNewer: Boolean(end) });
  }, [conversationId, userId, isRead, window, end, notices, unreadMessageId, hasOlder, today]);
}
