import { StyleSheet, View } from 'react-native';
import type { ChatMedia } from '@/chat/chat-message';
import type { FileType } from '@/chat/file-types';
import { usePdfThumbnail } from '@/messaging/media/pdf-thumbnail';
import { ProgressiveImage } from '@/ui/components/pictures/ProgressiveImage';
import { QueltText, SPACING_8, SPACING_12, useTheme } from '@/ui/design';
import { FileIcon } from './FileIcon';
import { FileName } from './FileName';
import { aboutFile } from './use-media-name';

const PAGE_HEIGHT = 93;

type Props = {
  item: ChatMedia;
  kind: FileType;
  address: string;
  /** one of several, in a cell that is about as high as it is wide */
  isCell: boolean;
};

/** A document: what it is, its name and its size; of a PDF also its first page, where that can be drawn. */
export function FileCard({ item, kind, address, isCell }: Props) {
  const { colors, colorScheme } = useTheme();
  const page = usePdfThumbnail(kind === 'pdf' ? address : '');
  return (
    <View style={[{ backgroundColor: colors.overlay_attachment }, isCell && styles.cell]}>
      {page && <ProgressiveImage source={{ uri: page }} resizeMode="cover" style={{ height: PAGE_HEIGHT }} />}
      <View style={isCell ? styles.column : styles.row}>
        {/* On the blue of own messages in the dark, red can't be seen. */}
        <FileIcon type={kind} size={32} color={kind === 'pdf' && colorScheme === 'light' ? colors.red : undefined} />
        <View style={isCell ? styles.words : [styles.words, styles.beside]}>
          <FileName SubheadEmphasized color={colors.labels_primary} name={item.name} />
          <QueltText Caption1Regular color={colors.figure_gray} style={isCell && styles.centred}>
            {aboutFile(item)}
          </QueltText>
        </View>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  cell: { width: '100%', height: '100%', justifyContent: 'center' },
  column: { alignItems: 'center', gap: SPACING_8, padding: SPACING_8 },
  row: { flexDirection: 'row', alignItems: 'center', gap: SPACING_8, height: 64, paddingHorizontal: SPACING_12 },
  words: { minWidth: 0, maxWidth: '100%', alignItems: 'center' },
  beside: { flex: 1, alignItems: 'flex-start' },
  centred: { textAlign: 'center' },
});
