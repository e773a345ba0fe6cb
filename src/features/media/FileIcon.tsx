/*
 * Draws the icon for a kind of file: the kind picks a drawing from a small table, which is tinted
 * with the given colour or else with the theme's grey.
 */
import type { ColorValue } from 'react-native';
import type { FileType } from '@/chat/file-types';
import { mediaPaths } from '@/ui/components/icons/media-drawings';
import { useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';

/**
 * A kind without an entry, such as 'pdf', gets the 'document' drawing.
 */
const drawn: Partial<Record<FileType, keyof typeof mediaPaths>> = {
  spreadsheet: 'spreadsheet',
  presentation: 'presentation',
  archive: 'archive',
  audio: 'audio',
  video: 'play',
};

const getDocumentIcon = (type: FileType) => mediaPaths[drawn[type] ?? 'document'];

export function FileIcon({ type, size, color }: { type: FileType; size: number; color?: ColorValue }) {
  const { colors } = useTheme();
  return <Drawing path={getDocumentIcon(type)} width={size} height={size} color={color ?? colors.figure_gray} />;
}
