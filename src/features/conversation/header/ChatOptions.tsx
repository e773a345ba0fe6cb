import { useNavigation } from '@react-navigation/native';
import { useEffect, useState } from 'react';
import { useUpdateParticipantStatus } from '@/api/queries/server-conversation';
import { getConversation } from '@/api/requests/conversations-api';
import type { ChatConversation, ChatParticipant } from '@/chat/chat-message';
import { getParticipantDisplayName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { useClearChat } from '@/features/clear/use-clear-chat';
import { useFarewell } from '@/messaging/use-farewell';
import { ROUTES } from '@/navigation/routes';
import { withinTime } from '@/platform/basics/clock';
import { Touchable } from '@/platform/screen/touchable';
import { alerts } from '@/platform/system/alerts';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { DropdownTrigger } from '@/ui/components/menu/DropdownTrigger';
import { useOverlay } from '@/ui/components/overlay/overlay';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';
import { SafetyNumberBottomSheet } from '../banners/SafetyNumberBottomSheet';

type Props = { conversation: ChatConversation; hasLeft: boolean; onSearchPress?: () => void };

/** The menu of an open conversation. Whoever has left it can still read, and put it away for good. */
export function ChatOptions({ conversation, hasLeft, onSearchPress }: Props) {
  const { colors } = useTheme();
  const showDetails = useShowDetails(conversation.id);
  const goBack = useGoBack();
  const { deleteChat } = useClearChat();
  const clearing = useClearing(conversation);
  const leave = useLeaveChat(conversation);
  const [isComparing, setComparing] = useState(false);
  const settings = { label: 'Settings', onPress: showDetails };
  const search = { label: 'Search', onPress: () => onSearchPress?.() };
  const verify = { label: 'Verify Safety Number', onPress: () => setComparing(true) };
  const clear = { label: 'Clear Chat', onPress: clearing };
  const leaving = { label: 'Leave Chat', destructive: true, onPress: leave };
  const remove = { label: 'Delete Chat', destructive: true, onPress: () => deleteChat(conversation, goBack) };
  return (
    <>
      <DropdownTrigger placement="bottom-right" items={hasLeft ? [search, clear, remove] : [settings, search, verify, clear, leaving]}>
        {({ ref, onPress }) => (
          <Touchable ref={ref} aria-label="Chat options" hitSlop={{ top: 20, bottom: 20, left: 8, right: 12 }} onPress={onPress}>
            <QueltText Title2_Regular color={colors.primary_accent_blue}>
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
  const navigation = useNavigation();
  return () => conversationId && navigation.navigate(ROUTES.CONVERSATION_INFO_SCREEN, { conversationId });
}

const LEAVING = 'You will be marked as left and no longer receive notifications. Your message history will be preserved and visible.';
const ANSWER_MS = 3000;

/** Whom an owner leaves the group to, as far as the server can be asked. */
async function nextOwner(id: string, participants: ChatParticipant[] = []) {
  const told = await withinTime(getConversation(id), ANSWER_MS, 'The server takes too long to answer.').catch(() => undefined);
  const heir = told?.nextOwnerId && participants.find(({ userId }) => userId === told.nextOwnerId);
  return heir ? `${getParticipantDisplayName(heir)} will own the group.` : '';
}

/** Leaving is stored on the device at once, and uploaded as soon as there is a connection. */
function useLeaveChat({ id, type, participants }: ChatConversation) {
  const userId = useUser()?.id;
  const goBack = useGoBack();
  const { mutateAsync } = useUpdateParticipantStatus();
  const own = participants?.find((participant) => participant.userId === userId);
  const leave = () => {
    if (!own) return;
    mutateAsync({ participantId: own.id, status: 'left' }).then(goBack, () =>
      alerts.show("Couldn't leave the chat", 'Try again in a moment.'),
    );
  };
  const { ask, isSending } = useFarewell({
    title: 'Leave Chat',
    question: async () => {
      // Members without a role leave nothing to anybody; the home list's first rows don't tell yet who has one.
      const heir = type === 'direct' || own?.roleId === null ? '' : await nextOwner(id, participants);
      return { question: `${heir && `${heir}\n\n`}${LEAVING}` };
    },
    action: 'Leave',
    verb: 'leave',
    isDestructive: true,
    conversationId: id,
    end: leave,
  });
  useNotice(isSending);
  return ask;
}

/** What hasn't left yet would be nowhere any more. */
function useClearing(conversation: ChatConversation) {
  const { clearChat } = useClearChat();
  const goBack = useGoBack();
  const { ask, isSending } = useFarewell({
    title: 'Clear Chat',
    question:
      'Remove all messages from this chat on your devices only. Other participants will still see their copies. This action cannot be undone.',
    action: 'Clear',
    verb: 'clear the chat',
    isDestructive: true,
    conversationId: conversation.id,
    keepsDeletions: true,
    end: () => clearChat(conversation, goBack),
  });
  useNotice(isSending);
  return ask;
}

function useNotice(isSending: boolean) {
  const { showOverlay, hideOverlay } = useOverlay();
  useEffect(() => {
    if (!isSending) return;
    const toast = showOverlay({ type: 'toast', message: 'Sending your last messages…', duration: 0 });
    return () => hideOverlay(toast);
  }, [isSending, showOverlay, hideOverlay]);
}
