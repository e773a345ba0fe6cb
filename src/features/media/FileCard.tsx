import { StyleSheet, View } from 'react-native';
import type { ChatMedia } from '@/chat/chat-message';
import { type FileType, getFileExtension } from '@/chat/file-types';
import { formatFileSize } from '@/chat/formats';
import { usePdfThumbnail } from '@/messaging/media/pdf-thumbnail';
import { ProgressiveImage } from '@/ui/components/ProgressiveImage';
import { QueltText, SPACING_8, SPACING_12, useTheme } from '@/ui/design';
import { FileIcon } from './FileIcon';

export const CARD_HEIGHT = 64;
const PDF_PICTURE = 93;
export const PDF_HEIGHT = CARD_HEIGHT + PDF_PICTURE;

type Props = { item: ChatMedia; kind: FileType; address: string };

/** A document: what it is, its name and its size; of a PDF also its first page, where that can be drawn. */
export function FileCard({ item, kind, address }: Props) {
  const { colors } = useTheme();
  const page = usePdfThumbnail(kind === 'pdf' ? address : '');
  const about = [getFileExtension(item.name).toUpperCase(), formatFileSize(item.size)].filter(Boolean).join(' • ');
  return (
    <View style={[styles.card, { backgroundColor: colors.overlay_attachment }]}>
      {page && <ProgressiveImage source={{ uri: page }} resizeMode="cover" style={{ height: PDF_PICTURE }} />}
      <View style={styles.row}>
        <FileIcon type={kind} size={32} color={kind === 'pdf' ? colors.red : undefined} />
        <View style={styles.words}>
          <QueltText SubheadEmphasized numberOfLines={1} ellipsizeMode="middle" color={colors.labels_primary}>
            {item.name}
          </QueltText>
          <QueltText Caption1Regular color={colors.labels_secondary}>
            {about}
          </QueltText>
        </View>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  card: { width: '100%', height: '100%', justifyContent: 'flex-end' },
  row: { flexDirection: 'row', alignItems: 'center', gap: SPACING_8, height: CARD_HEIGHT, paddingHorizontal: SPACING_12 },
  words: { flex: 1, minWidth: 0 },
});
