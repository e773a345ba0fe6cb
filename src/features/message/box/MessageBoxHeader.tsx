/*
 * Writes the lines above a message's content: a forwarding note, the sender's name, both or
 * neither.
 */
import { StyleSheet } from 'react-native';
import { QueltText, useTheme } from '@/ui/design';
import { useMessageBoxContext, useSequence } from './message-box-context';
import { useQuietColor } from './use-quiet-color';

/** Where a message comes from: that it was forwarded, and in a group who wrote it, once for a run of messages. */
export function MessageBoxHeader() {
  const { message, showsSender, senderName, hasMedia } = useMessageBoxContext();
  const { colors } = useTheme();
  const quiet = useQuietColor();
  // `Number` turns an undefined count into NaN and null into 0, and neither is greater than 0, so
  // a message without a count isn't marked as forwarded.
  const isForwarded = Number(message.forwardCount) > 0;
  const { isFirstInSequence } = useSequence();
  // In a group, a run of three is named at the first message only; `MessageBoxBubble` puts the
  // initials beside the last.
  const isNamed = showsSender && isFirstInSequence;
  if (!isNamed && !isForwarded) return null;
  return (
    <>
      {isForwarded && (
        <QueltText FootnoteItalic color={quiet} style={styles.forwarded}>
          Forwarded
        </QueltText>
      )}
      {isNamed && (
        <QueltText
          CalloutEmphasized
          numberOfLines={1}
          color={colors.figure_gray}
          style={[styles.sender, hasMedia && !message.content && { marginTop: 8 }]}
        >
          {senderName}
        </QueltText>
      )}
    </>
  );
}

const styles = StyleSheet.create({
  forwarded: { paddingHorizontal: 8, paddingVertical: 2, marginBottom: 4 },
  sender: { fontWeight: '600', fontSize: 14, paddingHorizontal: 10, paddingTop: 3 },
});
