/*
 * Holds the two dividers of the people lists: the heading over a section and the line between
 * rows. The heading paints the screen's own background colour, because rows passing beneath it
 * would otherwise show through the text.
 */
import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';
import { Separator } from '@/ui/design/components/Separator';

/** The letter over a section of people. It stays in sight while they scroll beneath it. */
export function PeopleLetter({ children }: { children: ReactNode }) {
  const { colors } = useTheme();
  return (
    <QueltText
      SubheadEmphasized
      role="heading"
      numberOfLines={1}
      color={colors.figure_secondary}
      style={[styles.letter, { backgroundColor: colors.background_grouped_primary }]}
    >
      {children}
    </QueltText>
  );
}

/**
 * Indented by 80 on the left, so the line doesn't run the full width.
 */
export const PeopleLine = () => <Separator style={styles.line} />;

const styles = StyleSheet.create({
  letter: { paddingHorizontal: SPACING_16, paddingTop: SPACING_16, paddingBottom: SPACING_8 },
  line: { marginLeft: 80 },
});
