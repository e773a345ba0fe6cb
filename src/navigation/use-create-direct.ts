/*
 * Requests a direct conversation, puts the answer into the chat store and then opens it. `ask`
 * notes the route in front when the request starts and `open` compares with it, so somebody who
 * has moved into another conversation meanwhile stays there.
 */
import { useCreateConversation } from '@/api/queries/server-conversation';
import { useChatStoreApi } from '@/chat/store/chat-store';
import { useOpenMade } from './open-conversation';

/** Opens the one direct conversation with a person, whether it exists or not. */
export function useCreateDirect({ source, onError }: { source?: string; onError?: () => void } = {}) {
  const store = useChatStoreApi();
  const { ask, open } = useOpenMade();
  return useCreateConversation({
    retry: false,
    onMutate: ask,
    onSuccess(conversation) {
      const { conversations, setConversations } = store.getState();
      // Dropping the same id first keeps a conversation that was already listed from appearing
      // twice; it moves to the front.
      setConversations([conversation, ...conversations.filter(({ id }) => id !== conversation.id)]);
      open(conversation.id, source);
    },
    onError,
  });
}
