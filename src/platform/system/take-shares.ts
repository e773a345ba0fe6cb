import { log } from '../basics/log';
import { singleFlight } from '../basics/single-flight';
import type { ShareDataModule } from './share-intake.types';

/** Hands over what the module holds, and has it forgotten: a share is told of several times, but comes once. */
export const takeShares = (module: ShareDataModule, listener: (payload: string) => void) =>
  singleFlight(async () => {
    try {
      const payloads = (await module.getPendingShareData()) ?? [];
      if (!payloads.length) return;
      await module.clearPendingShareData();
      for (const payload of payloads) {
        if (payload) listener(payload);
        else log.warn('ShareIntentModule: Invalid shared text received: it is empty');
      }
    } catch (failure) {
      log.error('ShareIntentModule: Error processing Android share event:', failure);
    }
  });
