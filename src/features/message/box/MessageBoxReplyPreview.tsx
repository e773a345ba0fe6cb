import { StyleSheet } from 'react-native';
import { useChatStore, useUser } from '@/chat/store/chat-store';
import { useQuotedPicture } from '@/features/media/use-quoted-picture';
import { Touchable } from '@/platform/screen/touchable';
import { MessageQuote } from '@/ui/components/texts/MessageQuote';
import { useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';
import { useMessageBoxContext } from './message-box-context';
import { useMentionColor } from './use-mention-color';

/** What the message answers. A press leads there. */
export function MessageBoxReplyPreview() {
  const { message, isCurrentUserMessage } = useMessageBoxContext();
  const { colors } = useTheme();
  const mentionColor = useMentionColor();
  const ownName = useUser()?.alias;
  const setScrollToMessage = useChatStore((state) => state.setScrollToMessage);
  const picture = useQuotedPicture(message.conversationId, message);
  const { replyToMessageId } = message;
  if (!replyToMessageId) return null;
  return (
    <Touchable
      activeOpacity={0.6}
      onPress={() => setScrollToMessage(replyToMessageId)}
      style={[styles.frame, { backgroundColor: isCurrentUserMessage ? colors.overlay_attachment : colors.fill_quaternary_alt }]}
    >
      <MivraText style={styles.unseen}>Answers </MivraText>
      <MessageQuote quote={message} picture={picture} ownName={ownName} mentionColor={mentionColor} />
    </Touchable>
  );
}

const styles = StyleSheet.create({
  frame: { borderRadius: 10, overflow: 'hidden', marginHorizontal: -4, marginBottom: 4 },
  // for who listens
  unseen: { position: 'absolute', width: 1, height: 1, opacity: 0 },
});
