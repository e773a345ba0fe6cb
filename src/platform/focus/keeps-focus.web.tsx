import type { MouseEvent } from 'react';
import { View, type ViewProps } from 'react-native';

const leaveFocus = {
  onMouseDown(event: MouseEvent<Element>) {
    if (!(event.target as Element).matches('input, textarea')) event.preventDefault();
  },
};

/** A disabled button takes no part in a press. What it shows has to let the press through to this box. */
export const KeepsFocus = (props: ViewProps) => <View {...props} {...leaveFocus} />;
