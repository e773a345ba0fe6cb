/*
 * A rounded, theme-coloured box around its children. The caller's style is applied last and can
 * replace each default; the border colour shows only once that style brings a border width.
 */
import type { ReactNode } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { useTheme } from '../theme/theme-context';
import { SPACING_16 } from '../typography/spacing';

export default function CardView({ children, cardViewStyle }: { children?: ReactNode; cardViewStyle?: StyleProp<ViewStyle> }) {
  const { colors } = useTheme();
  return (
    <View
      style={[
        {
          borderRadius: SPACING_16,
          backgroundColor: colors.background_grouped_secondary,
          borderColor: colors.separator_non_opaque,
        },
        cardViewStyle,
      ]}
    >
      {children}
    </View>
  );
}
