import { useCallback, useRef } from 'react';
import { scheduleOnRN } from '@/platform/motion/motion';
import type { OverlayAction } from './overlay-options';
import { runAction } from './run-action';

/** Runs an overlay's exit once, however often it is dismissed. `onHide` is called when the exit animation has ended. */
export function useExit(onHide: () => void) {
  const isLeaving = useRef(false);
  const hide = useRef(onHide);
  hide.current = onHide;
  const gone = useCallback(() => hide.current(), []);
  return {
    isLeaving,
    gone,
    /** Starts the action that dismisses the overlay. Returns whether the exit animation is to be played now. */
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
