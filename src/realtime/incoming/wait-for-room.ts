import { hasRoom } from '@/data/has-room';
import type { OwnDevice } from '@/device/own-device';
import { growingPause, wait } from '@/platform/basics/clock';
import { alerts } from '@/platform/system/alerts';

/** Ends at once when there is room, or else when there is some again. */
export async function untilRoom({ instance, store, userId }: OwnDevice, onFull: () => void) {
  for (let tries = 0; !(await hasRoom(instance)) && store.getState().user?.id === userId; tries++) {
    if (!tries) {
      onFull();
      alerts.show(
        'No room left on this device',
        'New messages wait until there is some, and come by themselves then. Please delete something you no longer need.',
      );
    }
    await wait(growingPause(tries, 2000, 15_000));
  }
}
