import { clock } from '../basics/clock';
import { newId } from '../basics/ids';
import { log } from '../basics/log';
import { openFastStore } from './fast-store';

const STORE = 'ordered-ids';
const LAST = 'last';
let last = 0;

/**
 * An id for what leaves this device in the order in which it was written: greater than all that were made here before, in any tab and before
 * the app was closed, even when the clock has been set back since.
 */
export function orderedId() {
  last = Math.max(clock.now(), last + 1, lastElsewhere() + 1);
  try {
    openFastStore(STORE).write(LAST, String(last));
  } catch (failure) {
    log.warn('Only this tab knows the order in which messages were written:', failure);
  }
  return newId(last);
}

const lastElsewhere = () => Number(openFastStore(STORE).read(LAST)) || 0;
