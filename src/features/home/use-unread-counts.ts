import type { CommonPowerSyncDatabase } from '@powersync/common';
import { useCallback, useEffect, useMemo, useRef } from 'react';
import { useChatStore, useChatStoreApi } from '@/chat/chat-store';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/watched-query';
import { clock } from '@/platform/clock';
import type { HomeSnapshot } from './home-snapshot';

type UnreadRow = { conversation_id: string; count: number };

const NONE: HomeSnapshot['unread'] = [];

const UNREAD = `SELECT m.conversation_id, count(*) AS count FROM conversation_participants p
  JOIN messages m ON m.conversation_id = p.conversation_id AND m.created_at > coalesce(p.last_read_at, p.joined_at, '')
  WHERE p.user_id = ? AND m.sender_id <> p.user_id AND m.deleted_at IS NULL AND NOT coalesce(m.is_deleted_for_all, 0)
  GROUP BY m.conversation_id`;

export const unreadQuery = (powerSync: CommonPowerSyncDatabase, userId: string) => ({
  toSQL: () => ({ sql: UNREAD, params: [userId] }),
  execute: () => powerSync.getAll<UnreadRow>(UNREAD, [userId]),
});

/**
 * What others have written since the person last read, by conversation. The rows also know what came while the app was closed or
 * away, and what was read on another device. Until they are read, the last known counts hold.
 */
export function useUnreadCounts(userId: string | undefined, known: HomeSnapshot['unread'] = NONE) {
  const { powerSync, conversationsRepo } = useDatabase();
  const store = useChatStoreApi();
  const openId = useChatStore((state) => state.activeConversation?.id);
  const query = useMemo(() => (userId ? unreadQuery(powerSync, userId) : null), [powerSync, userId]);
  const { data: rows } = useThrottledWatchedQuery(['unread-messages', userId], query);
  // What stood there when a conversation was left has been read, though the rows say so only a moment later.
  const seen = useRef<{ id?: string; rows?: UnreadRow[] }>({});
  if (openId) seen.current = { id: openId, rows };
  const counts = useMemo(() => {
    if (!rows) return new Map(known);
    const seenId = seen.current.rows === rows ? seen.current.id : openId;
    return new Map(rows.flatMap(({ conversation_id: id, count }) => (id === seenId ? [] : [[id, count]])));
  }, [rows, openId, known]);

  const setRead = useCallback(
    (conversationId: string) => {
      // The repository has logged what went wrong; the badge stays.
      if (userId) conversationsRepo.updateLastRead(conversationId, userId, clock.iso()).catch(() => {});
    },
    [conversationsRepo, userId],
  );

  // The server notes the same when it hears that the conversation was left. This device needn't wait for that, or for a connection.
  const latest = useRef(rows);
  latest.current = rows;
  useEffect(
    () =>
      store.subscribe((_, { activeConversation: left }) => {
        if (!left || store.getState().activeConversation?.id === left.id) return;
        // A conversation that has only changed is set again in the same moment.
        setTimeout(() => {
          const isLeft = store.getState().activeConversation?.id !== left.id;
          if (isLeft && latest.current?.some((row) => row.conversation_id === left.id)) setRead(left.id);
        });
      }),
    [store, setRead],
  );
  return { counts, setRead };
}
