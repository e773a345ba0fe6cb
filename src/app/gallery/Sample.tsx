import type { ReactNode } from 'react';
import { type DimensionValue, View } from 'react-native';
import { QueltText, useTheme } from '@/ui/design';

/** for whatever shows one */
export const picture = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path fill="#7aa" d="M0 0h9v9H0z"/><circle cx="4" cy="4" r="2" fill="#fd8"/></svg>',
)}`;

type Props = { name: string; bare?: boolean; width?: DimensionValue; children?: ReactNode };

/** One piece in one state, under its name. `bare` leaves out the inset for pieces that reach the screen's edges. */
export function Sample({ name, bare, width = 358, children }: Props) {
  const { colors } = useTheme();
  return (
    <View style={{ width, maxWidth: '100%', gap: 8 }}>
      <QueltText FootnoteRegular color={colors.labels_secondary}>
        {name}
      </QueltText>
      <View style={{ gap: 12, marginHorizontal: bare ? -16 : 0 }}>{children}</View>
    </View>
  );
}
