import { type NavigationProp, useNavigation } from '@react-navigation/native';
import { useEffect, useState } from 'react';
import { useDeleteChatNotificationsByConversationMutation } from '@/api/notifications/notification-operations';
import { idOf, useNotificationsStore } from '@/api/notifications/notifications-store';
import { useUpdateParticipantStatus } from '@/api/queries/server-conversation';
import { graphqlNotificationClient } from '@/api/requests/graphql-client';
import type { ChatConversation } from '@/chat/chat-message';
import { useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { useFarewell } from '@/messaging/use-farewell';
import { useMessageService } from '@/messaging/use-message-service';
import type { RouteParams } from '@/navigation/navigation-ref';
import { ROUTES } from '@/navigation/routes';
import { features } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { Touchable } from '@/platform/screen/touchable';
import { alerts } from '@/platform/system/alerts';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { DropdownTrigger } from '@/ui/components/menu/DropdownTrigger';
import { useOverlay } from '@/ui/components/overlay/overlay';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';
import { SafetyNumberBottomSheet } from '../notices/SafetyNumberBottomSheet';

/** The menu of an open conversation. */
export function ChatOptions({ conversation, onSearchPress }: { conversation: ChatConversation; onSearchPress?: () => void }) {
  const { colors } = useTheme();
  const showDetails = useShowDetails(conversation.id);
  const clear = useClearChat(conversation.id);
  const leave = useLeaveChat(conversation);
  const [isComparing, setComparing] = useState(false);
  return (
    <>
      <DropdownTrigger
        placement="bottom-right"
        items={[
          { label: 'Settings', onPress: showDetails },
          { label: 'Search', onPress: () => onSearchPress?.() },
          { label: 'Verify Safety Number', onPress: () => setComparing(true) },
          { label: 'Clear Chat', onPress: clear },
          { label: 'Leave Chat', destructive: true, onPress: leave },
        ]}
      >
        {({ ref, onPress }) => (
          <Touchable ref={ref} aria-label="Chat options" hitSlop={{ top: 20, bottom: 20, left: 8, right: 12 }} onPress={onPress}>
            <QueltText Title2_Regular color={colors.blue}>
              {GLYPHS['ellipsis-1'].char}
            </QueltText>
          </Touchable>
        )}
      </DropdownTrigger>
      {isComparing && <SafetyNumberBottomSheet visible onClose={() => setComparing(false)} conversation={conversation} />}
    </>
  );
}

export function useShowDetails(conversationId?: string) {
  const navigation = useNavigation<NavigationProp<RouteParams>>();
  return () => navigation.navigate(ROUTES.CONVERSATION_INFO_SCREEN, { conversationId });
}

/** Asks first. The person's other devices follow; everybody else keeps what they have. */
function useClearChat(conversationId: string) {
  const store = useChatStoreApi();
  const goBack = useGoBack();
  const { deleteConversationMessages } = useMessageService(conversationId);
  const { mutateAsync: deleteNotifications } = useDeleteChatNotificationsByConversationMutation(graphqlNotificationClient);
  const clear = async () => {
    if ((await deleteConversationMessages(conversationId)) === 'refused') return;
    const { notifications, setNotifications } = useNotificationsStore.getState();
    setNotifications(notifications.filter((notice) => idOf(notice, 'conversation') !== conversationId));
    if (features.notificationService)
      deleteNotifications({ conversation: conversationId }).catch((failure) =>
        log.warn('The notifications of a cleared chat stay:', failure),
      );
    const { user, setLinkPreviews, setMedia, removeTypingUser, clearComposerState } = store.getState();
    setLinkPreviews(conversationId, []);
    setMedia(conversationId, []);
    if (user) removeTypingUser(conversationId, user.id);
    clearComposerState(conversationId);
    goBack();
  };
  return () =>
    alerts.show(
      'Clear Chat',
      'Remove all messages from this chat on your devices only. Other participants will still see their copies. This action cannot be undone.',
      [
        { text: 'Cancel', style: 'cancel' },
        { text: 'Clear', style: 'destructive', onPress: () => void clear() },
      ],
    );
}

/** The device writes it down at once and tells the server as soon as there is a connection. */
function useLeaveChat({ id, participants }: ChatConversation) {
  const userId = useUser()?.id;
  const goBack = useGoBack();
  const { isFocused } = useNavigation();
  const { mutateAsync } = useUpdateParticipantStatus();
  const leave = () => {
    const own = participants?.find((participant) => participant.userId === userId);
    if (!own) return;
    mutateAsync({ participantId: own.id, status: 'left' }).then(
      () => isFocused() && goBack(),
      () => alerts.show("Couldn't leave the chat", 'Try again in a moment.'),
    );
  };
  const { ask, isSending } = useFarewell({
    title: 'Leave Chat',
    question: 'You will be marked as left and no longer receive notifications. Your message history will be preserved and visible.',
    action: 'Leave',
    verb: 'leave',
    isDestructive: true,
    conversationId: id,
    end: leave,
  });
  const { showOverlay, hideOverlay } = useOverlay();
  useEffect(() => {
    if (!isSending) return;
    const toast = showOverlay({ type: 'toast', message: 'Sending your last messages…', duration: 0 });
    return () => hideOverlay(toast);
  }, [isSending, showOverlay, hideOverlay]);
  return ask;
}
