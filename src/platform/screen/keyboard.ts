import { Keyboard as SystemKeyboard } from 'react-native';
import type { Keyboard } from './keyboard.types';

export const keyboard: Keyboard = {
  isOnScreen: true,
  onShow(listener) {
    const subscription = SystemKeyboard.addListener('keyboardDidShow', (event) => listener(event.endCoordinates.height));
    return () => subscription.remove();
  },
  onHide(listener) {
    const subscription = SystemKeyboard.addListener('keyboardDidHide', listener);
    return () => subscription.remove();
  },
  dismiss: () => SystemKeyboard.dismiss(),
};
