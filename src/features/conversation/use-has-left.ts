import { and, eq } from 'drizzle-orm';
import { useMemo, useRef } from 'react';
import { useUser } from '@/chat/chat-store';
import { conversationParticipants as participants } from '@/data/schema/conversations';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/watched-query';

/**
 * Whether the person has left the conversation, or was removed. Of a group that they left their device keeps the rows; otherwise it loses
 * them. That a row hasn't come yet, as in a new conversation, says nothing.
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
  const isOut = rows?.some(({ status }) => status === 'left' || status === 'deleted') ?? false;
  const wasIn = useRef(false);
  wasIn.current ||= isIn;
  return isOut || (wasIn.current && !isIn);
}
