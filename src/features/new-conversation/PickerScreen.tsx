/*
 * Fills the room its parent gives and paints it in the theme's grouped background colour, with the
 * children laid on top.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useTheme } from '@/ui/design';

/** The ground on which the picker's cards lie. */
export function PickerScreen({ children }: { children: ReactNode }) {
  const { colors } = useTheme();
  return <View style={[styles.screen, { backgroundColor: colors.background_grouped_primary }]}>{children}</View>;
}

const styles = StyleSheet.create({ screen: { flex: 1 } });
