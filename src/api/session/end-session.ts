import { events } from '@/platform/basics/events';
import { clearPersonalData } from './personal-data';
import { removeUserSession } from './session';

/**
 * Ends the session on this device, whoever ends it. Kept is what the person finds again at their next sign-in: all their 'data', or
 * only their 'keys'.
 */
export async function endSession(kept: 'data' | 'keys') {
  // Before anybody hears of it: who signs in next must find nothing of this person.
  if (kept === 'data') await removeUserSession();
  else await clearPersonalData();
  events.emit('token', null);
}
