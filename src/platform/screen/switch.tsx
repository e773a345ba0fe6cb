import type { ColorValue } from 'react-native';
import { Switch as SystemSwitch, type SwitchProps as SystemSwitchProps } from 'react-native';

export type SwitchProps = Omit<SystemSwitchProps, 'trackColor' | 'onValueChange'> & {
  trackColor: { false: ColorValue; true: ColorValue };
  onValueChange?: (value: boolean) => void;
};

/** The platform's on/off switch. */
export const Switch = (props: SwitchProps) => <SystemSwitch {...props} />;
