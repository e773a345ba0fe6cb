import { useEffect, useState } from 'react';
import { appState } from '@/platform/app/app-state';
import { isPushAvailable } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { askBeforeCalls } from '@/platform/calls/microphone-permission';
import { keyValue } from '@/platform/storage/key-value';
import { pushMessages } from '@/platform/system/push-messages';

/** Asks once what messages and calls need while the phone is locked, and notices when the person changes their mind in the phone's settings. */
export function useNotificationPermission() {
  const [isPermissionGranted, setPermissionGranted] = useState<boolean>();
  useEffect(() => {
    const learn = async (asks: boolean) => {
      const isGranted = await pushMessages.mayNotify(asks);
      setPermissionGranted(isGranted);
      if (isPushAvailable()) await keyValue.write('NOTIFICATION_PERMISSION_STATUS', JSON.stringify(isGranted));
    };
    const failed = (failure: unknown) => log.error('[useNotificationPermission] The permission is unknown:', failure);
    // One question after the other.
    learn(true)
      .catch(failed)
      .then(askBeforeCalls)
      .catch((failure) => log.error('[useNotificationPermission] The first call asks for the microphone:', failure));
    return appState.onChange((state) => state === 'active' && isPushAvailable() && void learn(false).catch(failed));
  }, []);
  return { isPermissionGranted };
}
