import { useCallback, useRef } from 'react';
import { scheduleOnRN } from '@/platform/motion/motion';
import type { OverlayAction } from './overlay-options';
import { runAction } from './run-action';

/** An overlay leaves once, however often it is told to; only when its way out has been played to the end is it gone. */
export function useExit(onHide: () => void) {
  const isLeaving = useRef(false);
  const hide = useRef(onHide);
  hide.current = onHide;
  const gone = useCallback(() => hide.current(), []);
  return {
    isLeaving,
    gone,
    /** Whether the way out is to be played now. The action that ends the overlay is started first. */
    begins(action?: OverlayAction) {
      if (isLeaving.current) return false;
      isLeaving.current = true;
      if (action) runAction(action);
      return true;
    },
    played(isFinished?: boolean) {
      'worklet';
      if (isFinished) scheduleOnRN(gone);
    },
  };
}
