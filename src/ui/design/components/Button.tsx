/*
 * A filled text button in the theme's colours. The caller's container style comes last in the
 * style list and so wins over the defaults, including `flex: 1`, which makes the button take the
 * free space of its parent.
 */
import type { ColorValue, GestureResponderEvent, StyleProp, ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { useTheme } from '../theme/theme-context';
import { QueltText } from '../typography/QueltText';

type Props = {
  /**
   * The visible text.
   */
  name?: string;
  handlePressButton?: (event: GestureResponderEvent) => void;
  /**
   * Any falsy value, an empty string too, falls back to the theme's blue.
   */
  textColor?: ColorValue;
  containerStyle?: StyleProp<ViewStyle>;
};

export function Button({ name, handlePressButton, textColor, containerStyle }: Props) {
  const { colors } = useTheme();
  return (
    <Touchable
      activeOpacity={0.7}
      onPress={handlePressButton}
      style={[
        {
          flex: 1,
          alignItems: 'center',
          justifyContent: 'center',
          backgroundColor: colors.fill_tertiary,
          borderRadius: 12,
          paddingVertical: 14,
          paddingHorizontal: 16,
        },
        containerStyle,
      ]}
    >
      <QueltText BodyEmphasized color={textColor || colors.colors_blue}>
        {name}
      </QueltText>
    </Touchable>
  );
}
