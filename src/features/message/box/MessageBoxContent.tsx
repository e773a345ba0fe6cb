/*
 * Chooses what stands as the message's text: a notice, the written words, or a name for a type
 * that nothing else shows. A notice goes before words, and in a thread ordinary words are drawn by
 * `MessageMarkdown` instead of `RTEParser`. Outside that case the text ends in an invisible spacer
 * as wide as `roomForFoot` says, the same function that tells `MessageBoxTimestamp` where to
 * stand.
 */
import type { ReactNode } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { getMessagePreviewText } from '@/chat/message-preview';
import { widthInWindow } from '@/features/media/media-layout';
import { MessageMarkdown } from '@/ui/components/texts/MessageMarkdown';
import { RTEParser } from '@/ui/components/texts/RTEParser';
import { QueltText, useTheme } from '@/ui/design';
import { LINE_BY_LINE } from '@/ui/design/typography/line-ends';
import { useMessageBoxContext } from './message-box-context';
import { roomForFoot } from './message-foot';
import { noticeOf } from './message-sentence';
import { OWN_PARTS } from './own-parts';
import { useMentionColor } from './use-mention-color';
import { useQuietColor } from './use-quiet-color';

/** The message's words, or what is said in place of a deleted message. The children stand above them. */
export function MessageBoxContent({ children }: { children?: ReactNode }) {
  const box = useMessageBoxContext();
  const { message, isCurrentUserMessage, inThread, hasMedia, emojiCount } = box;
  const { colors } = useTheme();
  const mentionColor = useMentionColor();
  const quiet = useQuietColor();
  const notice = noticeOf(message, isCurrentUserMessage);
  // A type that no part of the box shows is named, as in the list of conversations.
  const words = message.content || (hasMedia || OWN_PARTS[message.type] ? '' : getMessagePreviewText(message));
  // A photo without words ends here: `words` is empty, and the children, such as a quoted reply,
  // are returned without a frame or an empty line of text.
  if (!notice && !words) return children;
  const Frame = hasMedia ? UnderMedia : Alone;
  if (inThread && !notice && !emojiCount)
    return (
      <Frame>
        {children}
        <MessageMarkdown content={words} mentionColor={mentionColor} />
      </Frame>
    );
  // The spacer sits inside the text and flows like a last word: it lengthens the last line, or
  // wraps to a new one when that line is full, so the foot placed there doesn't cover the words.
  return (
    <Frame>
      {children}
      <QueltText BodyRegular style={LINE_BY_LINE}>
        {notice ? (
          <QueltText color={quiet} style={styles.notice}>
            {notice}
          </QueltText>
        ) : (
          <RTEParser
            BodyRegular
            opensLinks
            text={words}
            textColor={colors.figure_gray}
            mentionColor={mentionColor}
            textStyle={emojiCount > 0 && styles.emojis}
          />
        )}
        <View style={{ width: roomForFoot(box), height: 1 }} />
      </QueltText>
    </Frame>
  );
}

const Alone = ({ children }: { children: ReactNode }) => <View style={styles.content}>{children}</View>;

/** Words are no wider than the photos that they stand under. */
function UnderMedia({ children }: { children: ReactNode }) {
  // The window size is read here and not in `MessageBoxContent`, so this subscription to resizing
  // exists only for messages with media.
  const { width } = useWindowDimensions();
  return <View style={[styles.content, { marginTop: 4, maxWidth: widthInWindow(width) }]}>{children}</View>;
}

const styles = StyleSheet.create({
  content: { paddingHorizontal: 10, paddingVertical: 3 },
  emojis: { fontSize: 44, lineHeight: 54 },
  notice: { fontFamily: 'Quelt-Italic', fontSize: 14 },
});
