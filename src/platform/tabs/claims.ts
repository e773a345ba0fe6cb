/*
 * Keeps claimed names in memory with the time at which each ends.
 */
import { clock } from '../basics/clock';
import type { Claim } from './claim.types';

/** Claims that one running app knows of. */
export function claims(): Claim {
  const ends = new Map<string, number>();
  return async (name, ms) => {
    const now = clock.now();
    // No timer is needed: a claim made at 1000 for 500 ms is dropped by the first call from 1500
    // on.
    for (const [known, end] of ends) if (end <= now) ends.delete(known);
    if (ends.has(name)) return undefined;
    ends.set(name, now + ms);
    return () => void ends.delete(name);
  };
}
