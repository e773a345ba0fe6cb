/*
 * Draws its children on a filled, rounded panel with a thin edge; both colours follow the app
 * theme, and lines between rows are left to the caller.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useAppTheme } from '@/ui/design/theme/app-theme';

export function BorderedListCard({ children }: { children?: ReactNode }) {
  const { colors: appColors } = useAppTheme();
  return (
    <View style={[styles.card, { borderColor: appColors.border_secondary, backgroundColor: appColors.fill_primary }]}>{children}</View>
  );
}

const styles = StyleSheet.create({ card: { paddingHorizontal: 16, paddingVertical: 8, borderRadius: 16, borderWidth: 1 } });
