/*
 * Joins the messages a conversation holds in its window with the notices that belong to it into
 * one list of entries, rebuilt only when one of its inputs changes.
 */
import { useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { idOf, useNotificationsStore } from '@/api/notifications-store';
import { EMPTY_ARRAY } from '@/chat/chat-state';
import { useChatStore, useMessages } from '@/chat/chat-store';
import { shownMessages } from '@/chat/message-window';
import { shouldDisplayNotification } from './system-notices';
import { buildTimeline, type TimelineEntry } from './timeline';

/** Everything that the conversation's list shows, newest first. `hasOlder` says that older messages are still to be loaded. */
export function useConversationTimeline(conversationId?: string, unreadMessageId?: string | null, hasOlder = false): TimelineEntry[] {
  const window = useMessages(conversationId);
  const end = useChatStore((state) => state.windowEnds[conversationId ?? '']);
  // The filter makes a new array each time it runs; the shallow comparison keeps the previous one
  // while it holds the same notices, so the memo below isn't recomputed for other conversations'
  // notifications.
  const notices = useNotificationsStore(
    useShallow(({ notifications }) =>
      notifications.filter((notice) => idOf(notice, 'conversation') === conversationId && shouldDisplayNotification(notice)),
    ),
  );
  return useMemo(() => {
    if (!conversationId) return EMPTY_ARRAY;
    const messages = shownMessages(window, end);
    // An end is held only while the window stops short of the newest message, so without one
    // `hasNewer` is false.
    return buildTimeline(conversationId, { messages, notices, unreadMessageId, hasOlder, hasNewer: Boolean(end) });
  }, [conversationId, window, end, notices, unreadMessageId, hasOlder]);
}
