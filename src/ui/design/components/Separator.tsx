/*
 * Draws a plain box as high as the line that `useSeparator` returns; `style` comes last and can
 * override it.
 */
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { useSeparator } from '../theme/separator';

/** The line between two rows. */
export function Separator({ width, style }: { width?: number; style?: StyleProp<ViewStyle> }) {
  const line = useSeparator(width);
  return <View style={[{ height: line.width, backgroundColor: line.color }, style]} />;
}
