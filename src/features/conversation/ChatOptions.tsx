/*
 * Draws the menu button of an open conversation, with one item that opens the info screen and one
 * that leaves the chat. Each action comes from a hook that returns a function, which the menu
 * calls on a press. Leaving goes through a question, then the change of status, then the way back.
 */
import { type NavigationProp, useNavigation } from '@react-navigation/native';
import { useUpdateParticipantStatus } from '@/api/conversation-queries';
import type { ChatConversation } from '@/chat/chat-message';
import { useUser } from '@/chat/chat-store';
import type { RouteParams } from '@/navigation/navigation-ref';
import { ROUTES } from '@/navigation/routes';
import { alerts } from '@/platform/alerts';
import { Touchable } from '@/platform/touchable';
import { DropdownTrigger } from '@/ui/components/menu/DropdownTrigger';
import { useGoBack } from '@/ui/components/use-go-back';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';

/** The menu of an open conversation. */
export function ChatOptions({ conversation }: { conversation: ChatConversation }) {
  const { colors } = useTheme();
  const showDetails = useShowDetails(conversation.id);
  const leave = useLeaveChat(conversation);
  return (
    <DropdownTrigger
      placement="bottom-right"
      items={[
        { label: 'Settings', onPress: showDetails },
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
  );
}

/**
 * Navigates only when the returned function is called, so it can be handed straight to `onPress`.
 */
export function useShowDetails(conversationId?: string) {
  const navigation = useNavigation<NavigationProp<RouteParams>>();
  return () => navigation.navigate(ROUTES.CONVERSATION_INFO_SCREEN, { conversationId });
}

/** Asks first. The device writes it down at once and tells the server as soon as there is a connection. */
function useLeaveChat({ participants }: ChatConversation) {
  const userId = useUser()?.id;
  const goBack = useGoBack();
  const { mutateAsync } = useUpdateParticipantStatus();
  const leave = () => {
    // The update goes by the id of the participant entry, not by the user's id, so the reader's
    // own entry has to be found first. Without one nothing happens.
    const own = participants?.find((participant) => participant.userId === userId);
    if (!own) return;
    // The screen is left only after the update has succeeded. Both handlers go to the same `then`,
    // so the alert speaks of a failed update and not of an error in `goBack`.
    mutateAsync({ participantId: own.id, status: 'left' }).then(goBack, () =>
      alerts.show("Couldn't leave the chat", 'Try again in a moment.'),
    );
  };
  return () =>
    alerts.show(
      'Leave Chat',
      'You will be marked as left and no longer receive notifications. Your message history will be preserved and visible.',
      [
        { text: 'Cancel', style: 'cancel' },
        { text: 'Leave', style: 'destructive', onPress: leave },
      ],
    );
}
