import type { BackgroundTime } from './background-time.types';

/** A page runs on by itself. */
export const backgroundTime: BackgroundTime = { longestMs: 0, take: () => () => {}, onceOnline() {} };
