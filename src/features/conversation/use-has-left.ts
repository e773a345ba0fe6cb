import { useMemo, useRef } from 'react';
import { isOut } from '@/chat/may-write';
import { useUser } from '@/chat/store/chat-store';
import { ownMembership } from '@/data/conversations/own-membership';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/use-throttled-watched-query';

/**
 * Whether the person has left the conversation or was removed from it. Who leaves a group keeps their row, with the status "left"; who is
 * removed loses it. So a missing row only counts after there was one: in a new conversation it hasn't been synced yet. Somebody who was
 * added again is out until they accept.
 */
export function useHasLeft(conversationId = ''): boolean {
  const { powerSync } = useDatabase();
  const userId = useUser()?.id ?? '';
  const query = useMemo(
    () => (powerSync && conversationId && userId ? ownMembership(powerSync, userId, conversationId) : null),
    [powerSync, conversationId, userId],
  );
  const { data: rows } = useThrottledWatchedQuery(['own-participant', conversationId, userId], query);
  const hasLeft = rows?.some((own) => isOut(own, own)) ?? false;
  const isIn = !hasLeft && Boolean(rows?.length);
  const wasIn = useRef(false);
  wasIn.current ||= isIn;
  return hasLeft || (wasIn.current && !isIn);
}
