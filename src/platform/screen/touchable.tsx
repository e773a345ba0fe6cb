import type { Ref } from 'react';
import { TouchableOpacity, type TouchableOpacityProps, type View, type ViewProps } from 'react-native';

export type TouchableProps = TouchableOpacityProps & {
  ref?: Ref<View>;
  /** A press leaves the focus, and with it the keyboard, to the text field that has it. Phones do that by themselves. */
  keepsFocus?: boolean;
  tabIndex?: ViewProps['tabIndex'];
};

/** The opacity touchable: a button by role, with a touch area that `hitSlop` enlarges on every platform. */
export const Touchable = ({ keepsFocus, ...props }: TouchableProps) => <TouchableOpacity role="button" {...props} />;
