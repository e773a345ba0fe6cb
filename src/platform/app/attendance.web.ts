import type { Attendance } from './attendance.types';

const DEEDS = ['pointerdown', 'click', 'keydown', 'wheel'];

/** Any other page can lead here, and would learn who its visitor is if that alone counted as reading. */
function isLedHere() {
  const [visit] = globalThis.performance?.getEntriesByType?.('navigation') ?? [];
  return (visit as PerformanceNavigationTiming | undefined)?.type === 'navigate' && !navigator.userActivation?.hasBeenActive;
}

let isHere = !isLedHere();
const listeners = new Set<() => void>();
function arrive() {
  isHere = true;
  for (const deed of DEEDS) removeEventListener(deed, arrive, true);
  for (const listener of listeners) listener();
}
if (!isHere) for (const deed of DEEDS) addEventListener(deed, arrive, { capture: true, passive: true });

export const attendance: Attendance = {
  isHere: () => isHere,
  onArrival(listener) {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
};
