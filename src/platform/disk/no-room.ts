import { clock } from '../basics/clock';
import { events } from '../basics/events';
import { KEEPS_SMALL_FILES } from './private-window';

const WORDS = /quota|no (?:space|room)|not enough (?:space|storage|room)|out of space|disk (?:is )?full|disk quota|ENOSPC|SQLITE_FULL/i;

/** Whether something failed because the device is full. Browsers, phones and the database each say so in words of their own. */
export const isOutOfRoom = (failure: unknown) => WORDS.test(failure instanceof Error ? `${failure.name} ${failure.message}` : `${failure}`);

const QUIET_MS = 60_000;
const told = new Map<string, number>();

/** Tells the person when something failed for want of room, and `what` that means for them. Gives whether it may go well another time. */
export function tellNoRoom(failure: unknown, what: string): boolean {
  if (`${failure}`.includes(KEEPS_SMALL_FILES)) events.emit('toast', KEEPS_SMALL_FILES);
  if (!isOutOfRoom(failure)) return false;
  const now = clock.now();
  // Told once in a while only: whatever needs the room is retried again and again.
  if (now - (told.get(what) ?? 0) < QUIET_MS) return true;
  told.set(what, now);
  events.emit('toast', `No room left on this device: ${what} Please delete something you no longer need.`);
  return true;
}
