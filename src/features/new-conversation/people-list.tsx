import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';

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

export function PeopleLine() {
  const { colors } = useTheme();
  return <View style={[styles.line, { backgroundColor: colors.separator_non_opaque }]} />;
}

const styles = StyleSheet.create({
  letter: { paddingHorizontal: SPACING_16, paddingTop: SPACING_16, paddingBottom: SPACING_8 },
  line: { height: 1, marginLeft: 80 },
});
