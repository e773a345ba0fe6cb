import type { ReactNode } from 'react';
import { View } from 'react-native';
import { useTheme } from '@/ui/design';

const CURVE = 16;

/** Gives the first and last row the corners of what holds them, so that their hover and focus marks don't stick out. */
export const cornersOf = (at: number, count: number, curve = CURVE) => ({
  ...(at === 0 && { borderTopLeftRadius: curve, borderTopRightRadius: curve }),
  ...(at === count - 1 && { borderBottomLeftRadius: curve, borderBottomRightRadius: curve }),
});

/** A card around a group of rows. Rows of type "settings" bring their own inset. */
export function CircleCard({ children, type }: { children?: ReactNode; type?: string }) {
  const { colors } = useTheme();
  const inset = type === 'settings' ? null : { paddingHorizontal: 16, paddingVertical: 8 };
  return <View style={[{ borderRadius: CURVE, backgroundColor: colors.background_grouped_secondary }, inset]}>{children}</View>;
}
