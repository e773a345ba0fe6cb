import { device } from '@/platform/app/device';
import { wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { settings } from '@/platform/basics/settings';
import { keyValue } from '@/platform/storage/key-value';
import { secrets } from '@/platform/storage/secrets';

const ATTEMPTS = 3;

/** The identifier under which the server, the keys and the push token know this installation. */
export async function getDeviceId(): Promise<string> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await device.uniqueId();
    } catch (failure) {
      if (attempt === ATTEMPTS)
        throw new Error(
          `Failed to get/create device ID after ${ATTEMPTS} attempts: ${failure instanceof Error ? failure.message : failure}`,
        );
      log.warn(`Device ID operation failed (attempt ${attempt}/${ATTEMPTS}):`, failure);
      await wait(100 * attempt);
    }
  }
}

/** Removes what older versions kept of the identifier. @public */
export async function clearDeviceId() {
  await secrets
    .remove(`${settings.applicationId}.device_id`)
    .catch((failure) => log.error('Failed to delete the old device identifier:', failure));
  await keyValue.remove('@mivra_chat_device_id').catch(() => {});
}
