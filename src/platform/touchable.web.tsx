import type { MouseEvent } from 'react';
import { TouchableOpacity, View } from 'react-native';
import type { TouchableProps } from './touchable';

const leaveFocus = { onMouseDown: (event: MouseEvent) => event.preventDefault() };

/** The browser knows no touch area beyond an element's bounds, so an invisible child reaches out. */
export function Touchable({ hitSlop, keepsFocus, children, ...props }: TouchableProps) {
  const reach = typeof hitSlop === 'number' ? { top: hitSlop, right: hitSlop, bottom: hitSlop, left: hitSlop } : hitSlop;
  const { top = 0, right = 0, bottom = 0, left = 0 } = reach ?? {};
  return (
    <TouchableOpacity role="button" {...props} {...(keepsFocus && leaveFocus)}>
      {reach && <View style={{ position: 'absolute', top: -top, right: -right, bottom: -bottom, left: -left }} />}
      {children}
    </TouchableOpacity>
  );
}
