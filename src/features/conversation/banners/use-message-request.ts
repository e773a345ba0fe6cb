import { useState } from 'react';
import { useNotificationsStore } from '@/api/notifications/notifications-store';
import { useUpdateParticipantStatus } from '@/api/queries/server-conversation';
import { updateParticipant } from '@/api/requests/participants-api';
import type { ChatConversation } from '@/chat/chat-message';
import { isAskedBack, isBlocked, isRequest } from '@/chat/may-write';
import { useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import { useGoBack } from '@/ui/components/headers/use-go-back';

/**
 * Somebody who isn't among the person's contacts has written: the person says whether they may. So they do when somebody adds them again
 * to a group that they had left.
 */
export function useMessageRequest(conversation: ChatConversation) {
  const { id: conversationId, participants } = conversation;
  const { messagesRepo } = useDatabase();
  const { mutateAsync: updateStatus } = useUpdateParticipantStatus();
  const store = useChatStoreApi();
  const user = useUser();
  const goBack = useGoBack();
  // Until the changed row comes back from the database.
  const [hasUserAcceptedRequest, setAccepted] = useState(false);
  const own = participants?.find(({ userId }) => userId === user?.id);
  const asksBack = isAskedBack(conversation, own);

  const answer = async (status: 'active' | 'left', what: string, after: () => unknown) => {
    if (!own) return;
    try {
      // Whether somebody may come back into a group is the server's decision. The local row follows through the sync.
      if (asksBack) await updateParticipant(own.id, { status });
      else await updateStatus({ participantId: own.id, status });
      await after();
    } catch (failure) {
      log.error(`Failed to ${what} conversation:`, failure);
      alerts.show(`Couldn't ${what} the request`, 'Try again in a moment.');
    }
  };

  const tellServer = () => {
    const channel = store.getState().inboxChannel ?? useNotificationsStore.getState().getInboxChannel();
    if (!channel) return log.warn('Inbox channel state not available');
    channel
      .push('read_notifications', { conversation_id: conversationId, notification_type: 'NEW_CONVERSATION', timestamp: clock.iso() })
      .receive('error', (reply) => log.error('Failed to send conversation read notifications:', reply));
  };

  /** Until the request is accepted no read receipts are sent. Now everything on the screen counts as read. */
  const markAsRead = () => {
    const userId = user?.id ?? '';
    const read = (store.getState().messages[conversationId] ?? []).filter(({ senderId }) => senderId !== userId);
    const receipt = { userId, userName: user?.alias ?? '', readAt: clock.iso(), conversationId };
    return messagesRepo.createBulkReadReceipts(read.map(({ id: messageId }) => ({ messageId, ...receipt })));
  };

  return {
    isUserRequestPending: asksBack || (isRequest(conversation, own) && !hasUserAcceptedRequest && !isBlocked(conversation)),
    asksBack,
    handleAcceptConversation: () =>
      answer('active', 'accept', () => {
        if (asksBack) return;
        setAccepted(true);
        tellServer();
        // Link previews of a stranger's messages weren't fetched. Now they are.
        const messages = (store.getState().messages[conversationId] ?? []).filter(({ links }) => !links?.length);
        events.emit('textsStored', { userId: user?.id ?? '', conversationId, messages });
        return markAsRead();
      }),
    handleRejectConversation: () => answer('left', 'reject', goBack),
  };
}
