import { StyleSheet } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { GLYPHS, QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';

type Props = { archivedCount?: number; unreadCount?: number; onPress: () => void };

/** Leads from the home list to the conversations that were put away, if there are any. */
export function ArchivedConversationsButton({ archivedCount = 0, unreadCount = 0, onPress }: Props) {
  const { colors } = useTheme();
  if (!archivedCount) return null;
  return (
    <Touchable activeOpacity={0.6} onPress={onPress} style={styles.row}>
      <QueltText Title3_Regular aria-hidden color={colors.figure_secondary} style={styles.glyph}>
        {GLYPHS['archive-fill'].char}
      </QueltText>
      <QueltText BodyEmphasized>{`Archived${unreadCount > 0 ? ` (${unreadCount})` : ''}`}</QueltText>
    </Touchable>
  );
}

const styles = StyleSheet.create({
  // as wide as the pictures below it
  glyph: { width: 56, textAlign: 'center' },
  row: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, minHeight: 44, paddingHorizontal: SPACING_16 },
});
