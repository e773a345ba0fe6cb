/*
 * Turns one stored message into the values that its parts read, and puts those parts together.
 * `MessageBoxProvider` first reduces an unasked message to text, then derives flags, sender,
 * times, status and the spoken sentence from that copy, so the context never carries the original.
 * `MessageBoxAutoComposed` takes no props and gets everything through the context. The place in
 * the run travels in a second context, so a new neighbour leaves the first value untouched.
 */
import { memo, type ReactNode, type RefObject, useMemo } from 'react';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import { isRequest } from '@/chat/may-write';
import type { MessageInputHandle } from '@/chat/message-input-handle';
import { getMessagePreviewText } from '@/chat/message-preview';
import { useMessageStatus } from '@/chat/message-status';
import { getParticipantName } from '@/chat/people-names';
import { useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { clock } from '@/platform/basics/clock';
import { countBigEmojis } from './emoji-text';
import { MessageBoxBubble } from './MessageBoxBubble';
import { MessageBoxContainer } from './MessageBoxContainer';
import { MessageBoxContent } from './MessageBoxContent';
import { MessageBoxErrorIndicator } from './MessageBoxErrorIndicator';
import { MessageBoxHeader } from './MessageBoxHeader';
import { MessageBoxLinkPreviews } from './MessageBoxLinkPreviews';
import { MessageBoxMedia } from './MessageBoxMedia';
import { MessageBoxReactions } from './MessageBoxReactions';
import { MessageBoxReplyPreview } from './MessageBoxReplyPreview';
import { MessageBoxThread } from './MessageBoxThread';
import { MessageBoxTimestamp } from './MessageBoxTimestamp';
import { MessageBoxVoiceMessage } from './MessageBoxVoiceMessage';
import { MessageBoxContext, SequenceContext, useMessageBoxContext } from './message-box-context';
import { messageSentence } from './message-sentence';
import { timesOf } from './message-time';
import { OWN_PARTS } from './own-parts';

type Props = {
  message: ChatMessage;
  activeDM?: ChatConversation;
  isFirstInSequence?: boolean;
  isLastInSequence?: boolean;
  isInPortal?: boolean;
  inThread?: boolean;
  /** the composer that retries a failed message */
  ref?: RefObject<MessageInputHandle | null>;
};

/** Works out what the parts of a message share, for parts that are put together in another way than `MessageBox` does. @public */
export function MessageBoxProvider({
  message: written,
  activeDM,
  isFirstInSequence = false,
  isLastInSequence = true,
  isInPortal = false,
  inThread = false,
  ref: composerRef,
  children,
}: Props & { children: ReactNode }) {
  const currentUserId = useUser()?.id ?? '';
  const store = useChatStoreApi();
  const own = activeDM?.participants?.find(({ userId }) => userId === currentUserId);
  // The reader's own messages, and any message without `activeDM`, stay as written.
  const isUnasked = Boolean(activeDM && isRequest(activeDM, own)) && written.senderId !== currentUserId;
  // The copy is memoised because the large memo below depends on it: a new object at each render
  // would rebuild the context value and render every part that reads it.
  const message = useMemo(() => (isUnasked ? inWords(written) : written), [isUnasked, written]);
  // The hook runs for every message, since hooks can't stand behind a condition. Its result is
  // dropped below for others' messages and deleted ones.
  const delivery = useMessageStatus({ message, conversation: activeDM });
  const value = useMemo(() => {
    const isCurrentUserMessage = message.senderId === currentUserId;
    const isDeleted = Boolean(message.deletedAt);
    const hasMedia = Boolean(message.media?.length) && !isDeleted;
    // Without a conversation the name is 'Unknown User', and `showsSender` is true for others'
    // messages because an undefined type isn't 'direct'.
    const senderName = activeDM ? getParticipantName(activeDM, message.senderId) : 'Unknown User';
    // The stored messages are read through `getState` and not subscribed to, so a change elsewhere
    // in the conversation doesn't by itself recompute this box.
    const times = timesOf(message, store.getState().messages[message.conversationId], isCurrentUserMessage ? clock.ahead : 0);
    const status = isCurrentUserMessage && !isDeleted ? delivery : null;
    // A text of three emojis gives an `emojiCount` of 3, and one of four gives 0. Three emojis
    // that were forwarded also give 0, so they keep their coloured bubble.
    return {
      message,
      activeDM,
      currentUserId,
      isCurrentUserMessage,
      senderName,
      showsSender: activeDM?.type !== 'direct' && !isCurrentUserMessage,
      isDeleted,
      hasMedia,
      hasLinks: Boolean(message.links?.length) && !isDeleted,
      emojiCount: isDeleted || hasMedia || message.forwardCount ? 0 : countBigEmojis(message.content),
      status,
      sentence: messageSentence({ message, isOwn: isCurrentUserMessage, senderName, status, times }),
      times,
      isInPortal,
      inThread,
      composerRef,
    };
  }, [message, activeDM, currentUserId, delivery, isInPortal, inThread, composerRef, store]);
  const sequence = useMemo(() => ({ isFirstInSequence, isLastInSequence }), [isFirstInSequence, isLastInSequence]);
  return (
    <MessageBoxContext value={value}>
      <SequenceContext value={sequence}>{children}</SequenceContext>
    </MessageBoxContext>
  );
}

/** A stranger's message as plain text. Loading its pictures or previews would tell them who reads, when, and from which address. */
function inWords(message: ChatMessage): ChatMessage {
  // The preview is asked for with empty content, so the words aren't said twice when they are
  // joined on below it. `filter(Boolean)` drops an empty half and with it a stray line break.
  // Emptying media, links and the reply id then makes the parts that depend on them render
  // nothing.
  const content = [getMessagePreviewText({ ...message, content: '' }), message.content].filter(Boolean).join('\n');
  return { ...message, type: 'text', content, media: [], links: [], replyToMessageId: null };
}

/** The parts of a message, in their order. Most decide themselves whether they show anything. @public */
export const MessageBoxAutoComposed = memo(function MessageBoxAutoComposed() {
  // As a memo without props this renders again only when the box context changes, although
  // `MessageBox` creates its element anew each time.
  const { message, isDeleted } = useMessageBoxContext();
  const OwnPart = OWN_PARTS[message.type];
  return (
    <MessageBoxContainer>
      {message.status === 'failed' && <MessageBoxErrorIndicator />}
      <MessageBoxBubble>
        <MessageBoxHeader />
        <MessageBoxMedia />
        <MessageBoxLinkPreviews />
        <MessageBoxVoiceMessage />
        {OwnPart && !isDeleted && <OwnPart />}
        <MessageBoxContent>{message.replyToMessageId && <MessageBoxReplyPreview />}</MessageBoxContent>
        <MessageBoxThread />
        <MessageBoxTimestamp />
        {Boolean(message.reactions?.length) && <MessageBoxReactions />}
      </MessageBoxBubble>
    </MessageBoxContainer>
  );
});

/** One message of a conversation. */
const MessageBox = memo(function MessageBox(props: Props) {
  return (
    <MessageBoxProvider {...props}>
      <MessageBoxAutoComposed />
    </MessageBoxProvider>
  );
});

export default MessageBox;
