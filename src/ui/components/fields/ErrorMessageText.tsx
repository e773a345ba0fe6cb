/*
 * Shows an error message as an alert, in the theme's red unless a colour is given, or nothing
 * while it is hidden.
 */
import type { ColorValue, StyleProp, TextStyle } from 'react-native';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';

type Props = { message: string; color?: ColorValue; isVisible?: boolean; style?: StyleProp<TextStyle> };

/** The line under a field that says what is wrong with it. */
export function ErrorMessageText({ message, color, isVisible = true, style }: Props) {
  const { colors: appColors } = useAppTheme();
  // This return stands after the hook, which has to run on every render.
  if (!isVisible) return null;
  return (
    <MivraText role="alert" color={color ?? appColors.red} style={[{ fontFamily: 'Quelt-Regular' }, style]}>
      {message}
    </MivraText>
  );
}
