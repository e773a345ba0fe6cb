import { requireOptionalNativeModule } from 'expo';
import { log } from '../basics/log';

const module = requireOptionalNativeModule<{ setIsEnabled(isEnabled: boolean): Promise<unknown> }>('ProximityModule');

/** Keeps the screen dark while the phone is held to the ear. */
export const proximityService = {
  setIsEnabled(isEnabled: boolean) {
    if (!module) return log.warn('ProximityModule is not linked or available');
    module.setIsEnabled(isEnabled).catch((failure) => log.error('[ProximityService] Error setting proximity:', failure));
  },
};
