import { useConversationQuery } from '@/api/queries/server-conversation';
import { getConversationName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';

/** Whose call it is when it isn't one for two. */
export function useGroupName(conversationId: string | null): string | undefined {
  const { data: conversation } = useConversationQuery(conversationId ?? undefined);
  const userId = useUser()?.id;
  return conversation && conversation.type !== 'direct' ? getConversationName(conversation, userId) : undefined;
}
