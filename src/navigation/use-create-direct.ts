import { useCreateConversation } from '@/api/queries/server-conversation';
import { useChatStoreApi } from '@/chat/store/chat-store';
import { openConversation } from './open-conversation';

/** Opens the one direct conversation with a person, whether it exists or not. */
export function useCreateDirect({ source, onError }: { source?: string; onError?: () => void } = {}) {
  const store = useChatStoreApi();
  return useCreateConversation({
    retry: false,
    onSuccess(conversation) {
      const { conversations, setConversations } = store.getState();
      setConversations([conversation, ...conversations.filter(({ id }) => id !== conversation.id)]);
      openConversation(conversation.id, source);
    },
    onError,
  });
}
