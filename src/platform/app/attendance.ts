import type { Attendance } from './attendance.types';

/** Whoever has a phone's app before them has opened it. */
export const attendance: Attendance = { isHere: () => true, onArrival: () => () => {} };
