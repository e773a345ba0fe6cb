import { type RefObject, useEffect, useRef } from 'react';
import type { Text } from 'react-native';

/** A page that has just been loaded is read from its top. */
let isStart = true;

const hasPlace = () => document.activeElement !== document.body && Boolean(document.activeElement?.getClientRects().length);

/** Puts the focus on a screen's heading when the screen comes to the front, unless a field or the way back has it. */
export function useHeadingFocus(isInFront: boolean): RefObject<Text | null> {
  const heading = useRef<Text>(null);
  useEffect(() => {
    if (!isInFront) return;
    const wasStart = isStart;
    isStart = false;
    if (wasStart) return;
    // By then the screen before has gone, and a field of this one has the focus if it wants it.
    const frame = requestAnimationFrame(() => {
      const element = heading.current as unknown as HTMLElement | null;
      if (!element || hasPlace()) return;
      element.tabIndex = -1;
      element.style.outline = 'none';
      element.focus({ preventScroll: true });
    });
    return () => cancelAnimationFrame(frame);
  }, [isInFront]);
  return heading;
}
