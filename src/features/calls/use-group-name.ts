import { useQuery } from '@tanstack/react-query';
import { serverConversation } from '@/api/queries/server-conversation';
import { queryClient } from '@/api/query-client';
import { getConversationName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';

/** Whose call it is when it isn't one for two. A call doesn't wait for the database. */
export function useGroupName(conversationId: string | null): string | undefined {
  const { data: conversation } = useQuery({ ...serverConversation(conversationId ?? ''), enabled: conversationId !== null }, queryClient);
  const userId = useUser()?.id;
  return conversation && conversation.type !== 'direct' ? getConversationName(conversation, userId) : undefined;
}
