import { useEffect, useRef } from 'react';
import type { View } from 'react-native';
import { events } from '@/platform/basics/events';
import { onBack } from '@/platform/screen/back';
import { useFocusScope } from '@/platform/screen/focus-scope';

/**
 * What everything above the screen has in common: while it is the topmost, Escape and the back button dismiss it and the
 * keyboard stays inside. It gives way to a ringing call, topmost or not. Gives the handle for its outermost view.
 * `holdsKeyboard` is for what keeps the keyboard until it has gone, however long it takes to leave.
 */
export function useDialog(isTopmost: boolean, dismiss: () => void, keys?: 'menu', holdsKeyboard = isTopmost) {
  const box = useRef<View>(null);
  const latest = useRef(dismiss);
  latest.current = dismiss;
  useEffect(() => {
    if (!isTopmost) return;
    return onBack(() => {
      latest.current();
      return true;
    }, true);
  }, [isTopmost]);
  useEffect(() => events.on('callRings', () => latest.current()), []);
  useFocusScope(box, holdsKeyboard, keys);
  return box;
}
