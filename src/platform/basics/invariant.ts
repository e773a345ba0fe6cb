import { log } from './log';

/** What others rely on here. A breach stops developers and tests; people go on, and the log tells of it. */
export function invariant(holds: boolean, text: string) {
  if (holds) return;
  if (process.env.NODE_ENV !== 'production') throw new Error(text);
  log.error(`[Invariant] ${text}`);
}
