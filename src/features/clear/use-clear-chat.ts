/*
 * Empties a chat, and for deletion also marks the person's own participation as deleted. Both ways
 * go through empty, which deletes the messages first and then clears what the chat store still
 * holds about them.
 */
import { clearNotices } from '@/api/notifications/conversation-notices';
import { useUpdateParticipantStatus } from '@/api/queries/server-conversation';
import type { ChatConversation } from '@/chat/chat-message';
import { useChatStoreApi } from '@/chat/store/chat-store';
import { useMessageService } from '@/messaging/use-message-service';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';

type Chat = Pick<ChatConversation, 'id' | 'participants'>;

/** The person's other devices follow; everybody else keeps what they have. */
export function useClearChat() {
  // The store itself, not a subscription: values are read with getState when an action runs, so
  // they are current then.
  const store = useChatStoreApi();
  const { deleteConversationMessages } = useMessageService();
  const { mutateAsync: updateStatus } = useUpdateParticipantStatus();

  /** Gives whether it is empty. */
  const empty = async (conversationId: string) => {
    // A refusal stops here, before any notice, preview or draft is touched.
    if ((await deleteConversationMessages(conversationId)) === 'refused') return false;
    void clearNotices(conversationId);
    const { user, setLinkPreviews, setMedia, removeTypingUser, clearComposerState } = store.getState();
    setLinkPreviews(conversationId, []);
    setMedia(conversationId, []);
    if (user) removeTypingUser(conversationId, user.id);
    clearComposerState(conversationId);
    return true;
  };

  // onDone runs only if the chat was really emptied; a refusal or an error leaves it uncalled.
  const clear = async ({ id }: Chat, onDone: () => void) => {
    try {
      if (await empty(id)) onDone();
    } catch (failure) {
      log.error('Failed to Clear conversation messages:', failure);
    }
  };

  const remove = async ({ id, participants }: Chat, onDone?: () => void) => {
    // The update needs the id of the participant entry, which isn't the user's id.
    const own = participants?.find(({ userId }) => userId === store.getState().user?.id);
    try {
      if (!(await empty(id))) return;
      // Only after the messages are gone: if emptying is refused or fails, the status stays as it
      // was. An error in either step leads to the alert, and onDone isn't called.
      if (own) await updateStatus({ participantId: own.id, status: 'deleted' });
      onDone?.();
    } catch {
      alerts.show("Couldn't delete the chat", 'Try again in a moment.');
    }
  };

  return {
    clearChat: clear,
    /** Asks first. For a chat that the person has left. */
    deleteChat: (chat: Chat, onDone?: () => void) =>
      alerts.show(
        'Delete Chat',
        'Remove this chat, which you have left, with all its messages from your devices. Other participants will still see their copies. This action cannot be undone.',
        [
          { text: 'Cancel', style: 'cancel' },
          { text: 'Delete', style: 'destructive', onPress: () => void remove(chat, onDone) },
        ],
      ),
  };
}
