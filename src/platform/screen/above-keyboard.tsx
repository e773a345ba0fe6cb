import type { ReactNode } from 'react';
import { GestureHandlerRootView } from 'react-native-gesture-handler';
import { OverKeyboardView } from 'react-native-keyboard-controller';

/** A layer over the whole window, also over the keyboard, which stays where it is. */
export const AboveKeyboard = ({ children }: { children: ReactNode }) => (
  <OverKeyboardView visible>
    <GestureHandlerRootView style={{ flex: 1 }}>{children}</GestureHandlerRootView>
  </OverKeyboardView>
);
