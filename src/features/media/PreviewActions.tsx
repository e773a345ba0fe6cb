/*
 * Draws the bar of actions for the entry that is being looked at. Its one button hands the message
 * and the attachment to saveFile and doesn't wait for the result.
 */
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { Attachments } from '@/messaging/media/attachments';
import { IconButton } from '@/ui/components/IconButton';
import { mediaPaths } from '@/ui/components/media-drawings';
import { SPACING_8, SPACING_16, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { saveFile } from './open-file';
import type { PreviewEntry } from './use-preview-entries';

/** What can be done with the attachment that is looked at. */
export function PreviewActions({ attachments, entry: { message, item } }: { attachments: Attachments; entry: PreviewEntry }) {
  const { colors } = useTheme();
  // The inset is added to the padding and doesn't replace it, so the button keeps its distance
  // from the edge where the inset is 0.
  const { bottom } = useSafeAreaInsets();
  return (
    <View style={[styles.row, { paddingBottom: bottom + SPACING_8, backgroundColor: colors.fill_primary }]}>
      <IconButton aria-label="Save" onPress={() => void saveFile(attachments, message, item)} style={styles.button}>
        <Drawing path={mediaPaths.save} width={24} height={24} color={colors.figure_gray} />
      </IconButton>
    </View>
  );
}

/**
 * With a single child, space-between puts the button at the start of the row.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', justifyContent: 'space-between', paddingHorizontal: SPACING_16, paddingTop: SPACING_8 },
  button: { padding: SPACING_8 },
});
