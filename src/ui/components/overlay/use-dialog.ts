import { useEffect, useLayoutEffect, useRef } from 'react';
import type { View } from 'react-native';
import { events } from '@/platform/basics/events';
import { useFocusScope } from '@/platform/focus/focus-scope';
import { onBack } from '@/platform/screen/back';
import { cameUp } from '@/platform/screen/early-press';

/**
 * What all dialogs, menus and sheets have in common: while one is the topmost, Escape and the back button dismiss it and the focus stays
 * inside. Nobody presses what they can't have read yet, in it or beside it. A ringing call closes it, topmost or not. A sheet stays, since
 * calls are drawn above sheets, and what is typed in it would be lost. Returns the ref for the outermost view.
 */
export function useDialog(isTopmost: boolean, dismiss: () => void, kind?: 'menu' | 'sheet') {
  const box = useRef<View>(null);
  const latest = useRef(dismiss);
  latest.current = dismiss;
  useLayoutEffect(cameUp, []);
  useEffect(() => {
    if (!isTopmost) return;
    return onBack(() => {
      latest.current();
      return true;
    }, true);
  }, [isTopmost]);
  useEffect(() => (kind === 'sheet' ? undefined : events.on('callRings', () => latest.current())), [kind]);
  useFocusScope(box, isTopmost, kind === 'menu' ? kind : undefined);
  return box;
}
