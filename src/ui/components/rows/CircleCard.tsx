import type { ReactNode } from 'react';
import { View } from 'react-native';
import { useTheme } from '@/ui/design';

/** A card around a group of rows. Rows of type "settings" bring their own inset. */
export function CircleCard({ children, type }: { children?: ReactNode; type?: string }) {
  const { colors } = useTheme();
  const inset = type === 'settings' ? null : { paddingHorizontal: 16, paddingVertical: 8 };
  return <View style={[{ borderRadius: 16, backgroundColor: colors.background_grouped_secondary }, inset]}>{children}</View>;
}
