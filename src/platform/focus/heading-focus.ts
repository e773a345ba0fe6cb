import { type RefObject, useRef } from 'react';
import type { Text } from 'react-native';

/** For the heading of a screen: whoever listens begins there. Phones lead to a new screen by themselves. */
export const useHeadingFocus = (_isInFront: boolean): RefObject<Text | null> => useRef(null);
