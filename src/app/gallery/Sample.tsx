import type { ReactNode } from 'react';
import { View } from 'react-native';
import { QueltText, useTheme } from '@/ui/design';

/** One piece in one state, under its name. `bare` leaves out the inset for pieces that reach the screen's edges. */
export function Sample({ name, bare, children }: { name: string; bare?: boolean; children?: ReactNode }) {
  const { colors } = useTheme();
  return (
    <View style={{ width: 358, gap: 8 }}>
      <QueltText FootnoteRegular color={colors.labels_secondary}>
        {name}
      </QueltText>
      <View style={{ gap: 12, marginHorizontal: bare ? -16 : 0 }}>{children}</View>
    </View>
  );
}
