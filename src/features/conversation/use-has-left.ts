import { useMemo, useRef } from 'react';
import { isAskedBack } from '@/chat/may-write';
import { useUser } from '@/chat/store/chat-store';
import type { Conversation, ConversationParticipant } from '@/data/schema/conversations';
import { useDatabase } from '@/data/use-database';
import { rowsQuery, useThrottledWatchedQuery } from '@/data/watched-query';

const OWN_PLACE = `SELECT status, (SELECT type FROM conversations WHERE id = conversation_id) AS type
  FROM conversation_participants WHERE conversation_id = ? AND user_id = ?`;

/**
 * Whether the person has left the conversation, or was removed. Of a group that they left their device keeps the rows; otherwise it loses
 * them. Asked back, they are out until they accept. That a row hasn't come yet, as in a new conversation, says nothing.
 */
export function useHasLeft(conversationId = ''): boolean {
  const { powerSync } = useDatabase();
  const userId = useUser()?.id ?? '';
  const query = useMemo(
    () =>
      powerSync && conversationId && userId
        ? rowsQuery<Pick<ConversationParticipant, 'status'> & Pick<Conversation, 'type'>>(powerSync, OWN_PLACE, [conversationId, userId])
        : null,
    [powerSync, conversationId, userId],
  );
  const { data: rows } = useThrottledWatchedQuery(['own-participant', conversationId, userId], query);
  const isOut = rows?.some((own) => own.status === 'left' || own.status === 'deleted' || isAskedBack(own, own)) ?? false;
  const isIn = !isOut && Boolean(rows?.length);
  const wasIn = useRef(false);
  wasIn.current ||= isIn;
  return isOut || (wasIn.current && !isIn);
}
