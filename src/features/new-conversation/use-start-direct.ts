import { type NavigationProp, useNavigation } from '@react-navigation/native';
import { useCreateConversation } from '@/api/conversation-queries';
import { useChatStoreApi } from '@/chat/chat-store';
import type { RouteParams } from '@/navigation/navigation-ref';
import { openAboveHome } from '@/navigation/open-conversation';
import { alerts } from '@/platform/alerts';

/** Opens the one direct conversation with a person. `startingWith` names them while the server is being asked. */
export function useStartDirect() {
  const navigation = useNavigation<NavigationProp<RouteParams>>();
  const store = useChatStoreApi();
  const { mutate, isPending, variables } = useCreateConversation({
    retry: false,
    onSuccess(conversation) {
      const { conversations, setConversations } = store.getState();
      setConversations([conversation, ...conversations.filter(({ id }) => id !== conversation.id)]);
      openAboveHome(navigation, conversation.id);
    },
    onError: () => alerts.show("Couldn't start the conversation", 'Check your connection and try again.'),
  });
  return {
    startingWith: isPending ? variables.participants[0] : undefined,
    startDirect(userId: string) {
      if (!isPending) mutate({ type: 'direct', participants: [userId] });
    },
  };
}
