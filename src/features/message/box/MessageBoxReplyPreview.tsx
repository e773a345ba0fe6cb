import { StyleSheet } from 'react-native';
import { replyContextOf } from '@/chat/reply-context';
import { useChatStore } from '@/chat/store/chat-store';
import { useQuotedMessage, useQuotedPicture } from '@/features/media/use-quoted-picture';
import { Touchable } from '@/platform/screen/touchable';
import { type Quote, ReplyPreview } from '@/ui/components/texts/ReplyPreview';
import { useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';
import { useMessageBoxContext } from './message-box-context';
import { useMentionColor } from './use-mention-color';

/** What the message answers. A press leads there. */
export function MessageBoxReplyPreview() {
  const { message, activeDM, currentUserId, isCurrentUserMessage } = useMessageBoxContext();
  const { colors } = useTheme();
  const mentionColor = useMentionColor();
  const setScrollToMessage = useChatStore((state) => state.setScrollToMessage);
  const { replyToMessageId, replyMediaIndex } = message;
  const found = useQuotedMessage(message.conversationId, replyToMessageId, message.createdAt);
  const quoted = found === 'deleted' ? undefined : found;
  const picture = useQuotedPicture(quoted, replyMediaIndex);
  if (!replyToMessageId) return null;
  // A reply carries a copy of what it quotes, which its sender could forge. Where this device has the quoted message, that is shown instead;
  // where it doesn't, nobody is named as its writer.
  const replySenderName = quoted === null ? 'From a message that isn’t here' : '';
  const copy = found === 'deleted' ? {} : { ...message, replySenderName };
  const quote: Quote = quoted && activeDM ? replyContextOf(quoted, activeDM, replyMediaIndex ?? 0) : copy;
  return (
    <Touchable
      activeOpacity={0.6}
      onPress={() => setScrollToMessage(replyToMessageId)}
      style={[styles.frame, { backgroundColor: isCurrentUserMessage ? colors.overlay_attachment : colors.fill_quaternary_alt }]}
    >
      <MivraText style={styles.unseen}>Answers </MivraText>
      <ReplyPreview
        reply={quote}
        picture={picture}
        ownName={quoted?.senderId === currentUserId ? quote.replySenderName : undefined}
        mentionColor={mentionColor}
      />
    </Touchable>
  );
}

const styles = StyleSheet.create({
  frame: { borderRadius: 10, overflow: 'hidden', marginHorizontal: -4, marginBottom: 4 },
  // for screen readers only
  unseen: { position: 'absolute', width: 1, height: 1, opacity: 0 },
});
