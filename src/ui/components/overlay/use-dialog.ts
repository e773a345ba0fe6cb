import { useEffect, useRef } from 'react';
import type { View } from 'react-native';
import { events } from '@/platform/basics/events';
import { useFocusScope } from '@/platform/focus/focus-scope';
import { onBack } from '@/platform/screen/back';

/**
 * What everything above the screen has in common: while it is the topmost, Escape and the back button dismiss it and the
 * keyboard stays inside. Topmost or not, it gives way to a ringing call; only a sheet lies below calls anyway, and keeps what is typed
 * or under way in it. Gives the handle for its outermost view.
 * `holdsKeyboard` is for what keeps the keyboard until it has gone, however long it takes to leave.
 */
export function useDialog(isTopmost: boolean, dismiss: () => void, kind?: 'menu' | 'sheet', holdsKeyboard = isTopmost) {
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
  useEffect(() => (kind === 'sheet' ? undefined : events.on('callRings', () => latest.current())), [kind]);
  useFocusScope(box, holdsKeyboard, kind === 'menu' ? kind : undefined);
  return box;
}
