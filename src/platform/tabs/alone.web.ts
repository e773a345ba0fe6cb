import { isStartedAnew } from '../app/reload.web';

const OPEN = 'mivra:open';

/** Whoever is alone with the app may tidy up, before anybody else comes in. All others leave it to the next one. */
export async function ifAlone(task: () => Promise<void>): Promise<void> {
  try {
    // The others may not be back yet, and nobody else knows what has been chosen in them.
    if (!isStartedAnew) await navigator.locks.request(OPEN, { ifAvailable: true }, (lock) => lock && task());
  } finally {
    // Never released: it tells the other tabs that this one is open.
    void navigator.locks.request(OPEN, { mode: 'shared' }, () => new Promise(() => {}));
  }
}
