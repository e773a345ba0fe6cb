/*
 * Shows an attachment as a centred column: the icon follows from its file type, and the line below
 * it is the extension of its name in capitals. With flex: 1 the column fills the box that its
 * parent gives it.
 */
import { StyleSheet, View } from 'react-native';
import type { ChatMedia } from '@/chat/chat-message';
import { fileTypeOf, getFileExtension } from '@/chat/file-types';
import { SPACING_4, useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';
import { FileIcon } from './FileIcon';

/** Stands for a file that has no small picture. */
export function FileSign({ item }: { item: ChatMedia }) {
  const { colors } = useTheme();
  return (
    <View style={styles.sign}>
      <FileIcon type={fileTypeOf(item)} size={24} />
      <MivraText Caption2 numberOfLines={1} color={colors.figure_gray}>
        {getFileExtension(item.name).toUpperCase()}
      </MivraText>
    </View>
  );
}

const styles = StyleSheet.create({
  sign: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: 2, padding: SPACING_4 },
});
