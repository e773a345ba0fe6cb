import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { getMessagePreviewText } from '@/ui/components/message-preview';
import { RTEParser } from '@/ui/components/RTEParser';
import { QueltText, useTheme } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';
import { deletionNotice } from './message-sentence';

/** The message's words, or what is said in place of a deleted message. The children stand above them. */
export function MessageBoxContent({ children }: { children?: ReactNode }) {
  const { message, isCurrentUserMessage, hasMedia, emojiCount } = useMessageBoxContext();
  const { colors } = useTheme();
  const notice = deletionNotice(message, isCurrentUserMessage);
  // What has no part of its own yet is named, as in the list of conversations.
  const words = message.content || getMessagePreviewText(message);
  if (!notice && !words) return children;
  return (
    <View style={[styles.content, hasMedia && { marginTop: 4 }]}>
      {children}
      {notice ? (
        <QueltText style={[styles.notice, { color: colors.figure_tertiary }]}>{notice}</QueltText>
      ) : (
        <RTEParser BodyRegular text={words} textColor={colors.figure_gray} textStyle={emojiCount ? styles.emojis : styles.words} />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  content: { flexShrink: 1, minWidth: 0 },
  words: { paddingHorizontal: 10 },
  emojis: { fontSize: 44, lineHeight: 54, paddingHorizontal: 4 },
  notice: { fontFamily: 'Quelt-Italic', fontSize: 14, paddingHorizontal: 10 },
});
