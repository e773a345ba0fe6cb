/*
 * Draws a single row in the destructive colour that reads Block or Unblock. It keeps no state and
 * calls the same handler for both words, so the caller must know which of the two a press means,
 * or toggle.
 */
import { StyleSheet, View } from 'react-native';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';

/** What can be done about the other one of a direct conversation. */
export function ConversationOptionsModal({ isBlocked, onBlockPress }: { isBlocked: boolean; onBlockPress: () => void }) {
  const { colors } = useTheme();
  return (
    <View style={styles.rows}>
      <ConversationBaseButton
        onPress={onBlockPress}
        leftContent={<AppIconComponent name="block" size={24} color={colors.button_destructive_bg_prominent} />}
        style={[styles.row, { backgroundColor: colors.background_tertiary }]}
      >
        <QueltText BodyRegular color={colors.button_destructive_bg_prominent}>
          {isBlocked ? 'Unblock' : 'Block'}
        </QueltText>
      </ConversationBaseButton>
    </View>
  );
}

/**
 * A minimum height, not a fixed one, so the row can grow when enlarged system text needs more than
 * 56.
 */
const styles = StyleSheet.create({
  rows: { paddingHorizontal: SPACING_16 },
  row: { minHeight: 56, gap: SPACING_12, paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 },
});
