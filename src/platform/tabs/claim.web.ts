import type { Claim } from './claim.types';

/** A tab that is closed has nothing any more. */
export const claim: Claim = (name, ms) =>
  new Promise((answer, failed) => {
    const keep = (lock: Lock | null) =>
      new Promise<void>((giveBack) => {
        if (lock) setTimeout(giveBack, ms);
        else giveBack();
        answer(lock ? giveBack : undefined);
      });
    navigator.locks.request(`mivra:claim:${name}`, { ifAvailable: true }, keep).catch(failed);
  });
