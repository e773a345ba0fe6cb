import { startTransition, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useChatStoreApi } from '@/chat/store/chat-store';
import { findUnread, setReadUntil, type UnreadCount, unreadCounts } from '@/data/conversations/unread';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/use-throttled-watched-query';
import { log } from '@/platform/basics/log';
import type { HomeSnapshot } from './home-snapshot';

const NONE: HomeSnapshot['unread'] = [];

type Visit = { id?: string | null; isOpen: boolean; rows?: UnreadCount[] };
/** So long the read position takes to reach the rows. Then they count again: a conversation that was left before it could be read gets its badge back. */
const ROWS_KNOW_MS = 3000;

/**
 * The conversation that is seen or was seen last. Its messages are read, but the rows say so only a moment later: until then its badge
 * is left out by this. A transition, so that the conversation itself is drawn first.
 */
function useLastVisit(rows: UnreadCount[] | undefined): Visit {
  const store = useChatStoreApi();
  const current = useRef(rows);
  current.current = rows;
  const [visit, setVisit] = useState<Visit>(() => ({ id: store.getState().seenConversationId, isOpen: true }));
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = store.subscribe(({ seenConversationId: id }, before) => {
      if (id === before.seenConversationId) return;
      const { current: left } = current;
      startTransition(() => setVisit((last) => (id ? { id, isOpen: true } : { ...last, isOpen: false, rows: left })));
      clearTimeout(timer);
      if (!id) timer = setTimeout(() => startTransition(() => setVisit({ isOpen: false })), ROWS_KNOW_MS);
    });
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [store]);
  return visit;
}

/**
 * What others have written since the person last looked, by conversation. The device counts what it has: that is there at once and in a
 * tunnel, and no service can say that there is nothing new, or something that nobody has written. The rows also know what came while the
 * app was closed or away, and what was read on another device. Until they are read, the last known counts hold.
 */
export function useUnreadCounts(userId: string | undefined, known: HomeSnapshot['unread'] = NONE) {
  const { powerSync } = useDatabase();
  const query = useMemo(() => (userId ? unreadCounts(powerSync, userId) : null), [powerSync, userId]);
  const { data: rows } = useThrottledWatchedQuery(['unread-messages', userId], query);
  const visit = useLastVisit(rows);
  const counts = useMemo(() => {
    if (!rows) return new Map(known);
    const seenId = visit.isOpen || visit.rows === rows ? visit.id : undefined;
    return new Map(rows.flatMap(({ id, count }) => (id === seenId ? [] : [[id, count]])));
  }, [rows, visit, known]);

  const setRead = useCallback(
    async (conversationId: string) => {
      try {
        if (!userId) return;
        const unread = await findUnread(powerSync, userId, conversationId);
        await setReadUntil(powerSync, userId, conversationId, unread?.last.createdAt ?? '');
      } catch (failure) {
        log.error('Failed to mark a conversation as read:', failure);
      }
    },
    [powerSync, userId],
  );
  return { counts, setRead };
}
