import { useCallback, useMemo, useRef } from 'react';
import { useChatStore } from '@/chat/chat-store';
import { findUnread, setReadUntil, type UnreadCount, unreadCounts } from '@/data/unread';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/watched-query';
import { log } from '@/platform/log';
import type { HomeSnapshot } from './home-snapshot';

const NONE: HomeSnapshot['unread'] = [];

/**
 * What others have written since the person last looked, by conversation. The rows also know what came while the app was closed or
 * away, and what was read on another device. Until they are read, the last known counts hold.
 */
export function useUnreadCounts(userId: string | undefined, known: HomeSnapshot['unread'] = NONE) {
  const { powerSync } = useDatabase();
  const openId = useChatStore((state) => state.activeConversation?.id);
  const query = useMemo(() => (userId ? unreadCounts(powerSync, userId) : null), [powerSync, userId]);
  const { data: rows } = useThrottledWatchedQuery(['unread-messages', userId], query);
  // What stood there when a conversation was left has been read, though the rows say so only a moment later.
  const seen = useRef<{ id?: string; rows?: UnreadCount[] }>({});
  if (openId) seen.current = { id: openId, rows };
  const counts = useMemo(() => {
    if (!rows) return new Map(known);
    const seenId = seen.current.rows === rows ? seen.current.id : openId;
    return new Map(rows.flatMap(({ id, count }) => (id === seenId ? [] : [[id, count]])));
  }, [rows, openId, known]);

  const setRead = useCallback(
    async (conversationId: string) => {
      try {
        const unread = userId && (await findUnread(powerSync, userId, conversationId));
        if (unread) await setReadUntil(powerSync, userId, conversationId, unread.last.createdAt);
      } catch (failure) {
        log.error('Failed to mark a conversation as read:', failure);
      }
    },
    [powerSync, userId],
  );
  return { counts, setRead };
}
