import type { ColorValue, StyleProp, ViewStyle } from 'react-native';
import { Switch } from '@/platform/screen/switch';
import { useTheme } from '../theme/theme-context';

export type SwitchSize = 'small' | 'medium' | 'large';

type Props = {
  toggleValue?: boolean;
  switchSize?: SwitchSize;
  trackColorFalse?: ColorValue;
  trackColorTrue?: ColorValue;
  /** Both track colours, off and on; the two inputs above go before it. */
  trackColor?: { false: ColorValue; true: ColorValue };
  thumbColor?: ColorValue;
  thumbColorDisabled?: ColorValue;
  onToggleChange?: (value: boolean) => void;
  disabled?: boolean;
  style?: StyleProp<ViewStyle>;
  'aria-label'?: string;
};

const scales: Record<string, number> = { small: 0.8, large: 1.2 };

/** The switch shows `toggleValue`; a flip only asks the caller for the other value. */
export function SwitchView({
  toggleValue,
  switchSize = 'medium',
  trackColorFalse,
  trackColorTrue,
  trackColor,
  thumbColor,
  thumbColorDisabled,
  onToggleChange,
  disabled = false,
  style,
  'aria-label': label,
}: Props) {
  const { colors, colorScheme } = useTheme();
  // On a dark ground a darker track can't be seen.
  const off = colorScheme === 'dark' ? colors.gray_3 : colors.fills_black20;
  const given = trackColorFalse || trackColorTrue ? undefined : trackColor;
  const track = given ?? { false: trackColorFalse || off, true: trackColorTrue || colors.primary_accent_blue };
  const scale = scales[switchSize];
  return (
    <Switch
      value={toggleValue}
      onValueChange={onToggleChange}
      disabled={disabled}
      trackColor={track}
      ios_backgroundColor={track.false}
      thumbColor={disabled ? thumbColorDisabled || colors.fills_solid_tertiary : thumbColor || colors.primary_white}
      aria-label={label}
      style={[scale !== undefined && { transform: [{ scale }] }, style]}
    />
  );
}
