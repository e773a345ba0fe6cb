/*
 * Shows the system's switch, either live or, without a handler, as a mere picture that takes no
 * touches and that screen readers pass over.
 */
import type { ColorValue } from 'react-native';
import { Switch as SystemSwitch, type SwitchProps as SystemSwitchProps, View } from 'react-native';

/**
 * Both colours are required, because the browser's switch picks one by its value and has no
 * default.
 */
export type SwitchProps = Omit<SystemSwitchProps, 'trackColor' | 'onValueChange'> & {
  trackColor: { false: ColorValue; true: ColorValue };
  onValueChange?: (value: boolean) => void;
};

/** The platform's on/off switch. Without `onValueChange` it only shows how something stands. */
export const Switch = (props: SwitchProps) =>
  props.onValueChange ? (
    <SystemSwitch {...props} />
  ) : (
    <View accessibilityElementsHidden importantForAccessibility="no-hide-descendants" style={{ pointerEvents: 'none' }}>
      <SystemSwitch {...props} />
    </View>
  );
