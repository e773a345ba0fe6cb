import { StyleSheet, View } from 'react-native';
import type { ChatMedia } from '@/chat/chat-message';
import { fileTypeOf, getFileExtension } from '@/chat/file-types';
import { formatFileSize } from '@/chat/formats';
import { FileIcon } from '@/features/media/FileIcon';
import { FileName } from '@/features/media/FileName';
import { Touchable } from '@/platform/screen/touchable';
import { SPACING_8, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';

type Props = { mediaItem: ChatMedia; onOpen: () => void; onSave: () => void };

/** A document's page: what it is, and the ways to it. */
export function DocumentPreview({ mediaItem: item, onOpen, onSave }: Props) {
  const { colors } = useTheme();
  const about = [item.size ? formatFileSize(item.size) : '', getFileExtension(item.name).toUpperCase()].filter(Boolean).join(' • ');
  const button = (label: string, color: string, onPress: () => void) => (
    <Touchable onPress={onPress} style={[styles.button, { backgroundColor: color }]}>
      <MivraText Callout_strong color={colors.figure_gray}>
        {label}
      </MivraText>
    </Touchable>
  );
  return (
    <View style={[styles.page, { backgroundColor: colors.fill_secondary }]}>
      <FileIcon type={fileTypeOf(item)} size={80} />
      <View style={styles.name}>
        <FileName HeadlineRegular color={colors.figure_gray} name={item.name || 'Unknown file'} />
      </View>
      {about !== '' && (
        <MivraText Subhead color={colors.figure_gray} style={{ marginTop: SPACING_8 }}>
          {about}
        </MivraText>
      )}
      <View style={styles.buttons}>
        {button('Open', colors.fill_primary, onOpen)}
        {button('Save', colors.fill_quaternary_alt, onSave)}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { width: '100%', height: '100%', alignItems: 'center', justifyContent: 'center', padding: SPACING_24 },
  name: { marginTop: SPACING_16, maxWidth: '100%' },
  buttons: { flexDirection: 'row', gap: SPACING_16, marginTop: SPACING_24 },
  button: { paddingHorizontal: SPACING_24, paddingVertical: SPACING_12, borderRadius: SPACING_8 },
});
