import { and, eq } from 'drizzle-orm';
import { useMemo, useRef } from 'react';
import { useUser } from '@/chat/chat-store';
import { conversationParticipants as participants } from '@/data/schema/conversations';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/watched-query';

/**
 * Whether the person has left the conversation, or was removed, while its screen is open. Their device loses its rows then; that a row
 * hasn't come yet, as in a new conversation, says nothing.
 */
export function useHasLeft(conversationId = ''): boolean {
  const { db } = useDatabase();
  const userId = useUser()?.id ?? '';
  const query = useMemo(() => {
    const own = and(eq(participants.conversationId, conversationId), eq(participants.userId, userId));
    return db && conversationId && userId ? db.select({ status: participants.status }).from(participants).where(own) : null;
  }, [db, conversationId, userId]);
  const { data: rows } = useThrottledWatchedQuery(['own-participant', conversationId, userId], query);
  const isIn = rows?.some(({ status }) => status === 'active' || status === 'pending') ?? false;
  const wasIn = useRef(false);
  wasIn.current ||= isIn;
  return wasIn.current && !isIn;
}
