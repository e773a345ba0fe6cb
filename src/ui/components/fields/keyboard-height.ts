import { useEffect, useState } from 'react';
import { Dimensions, Platform } from 'react-native';
import { keyboard } from '@/platform/screen/keyboard';
import { keyValue } from '@/platform/storage/key-value';

const KEY = 'keyboard_height';

/** A guess, until the keyboard has been open once on this device. */
export const getDefaultKeyboardHeight = () => Math.round(Dimensions.get('window').height * (Platform.OS === 'ios' ? 0.33 : 0.45));

/** The height of the keyboard as last seen, also before the app was last closed; 0 until one is known. */
export function useKeyboardHeight(): number {
  const [height, setHeight] = useState(0);

  useEffect(() => {
    keyValue.read(KEY).then(
      (stored) => stored && setHeight((seen) => seen || Number(stored)),
      () => {},
    );
  }, []);

  useEffect(
    () =>
      keyboard.onShow((shown) => {
        if (shown === height) return;
        setHeight(shown);
        keyValue.write(KEY, String(shown)).catch(() => {});
      }),
    [height],
  );

  return height;
}

/** Whether the keyboard is shown. */
export function useKeyboardStatus(): boolean {
  const [isShown, setShown] = useState(false);
  useEffect(() => {
    const ends = [keyboard.onShow(() => setShown(true)), keyboard.onHide(() => setShown(false))];
    return () => {
      for (const end of ends) end();
    };
  }, []);
  return isShown;
}
