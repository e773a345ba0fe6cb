import type { PowerSyncInstance } from '@/data/power-sync-manager';
import type { OwnDevice } from '@/device/own-device';
import { growingPause, wait } from '@/platform/basics/clock';
import { isOutOfRoom } from '@/platform/disk/no-room';
import { alerts } from '@/platform/system/alerts';

/** Whether the database has no room for what arrives. Almost full it would still take a line, but no message. */
async function isFull({ powerSync }: PowerSyncInstance): Promise<boolean> {
  try {
    await powerSync.writeTransaction(async (tx) => {
      await tx.execute("INSERT INTO missing_messages (id, kind, refused_by) VALUES ('room', 'key', hex(zeroblob(100000)))");
      await tx.execute("DELETE FROM missing_messages WHERE id = 'room'");
    });
    return false;
  } catch (failure) {
    return isOutOfRoom(failure);
  }
}

/** Ends at once when there is room, or else when there is some again. */
export async function untilRoom({ instance, store, userId }: OwnDevice, onFull: () => void) {
  for (let tries = 0; (await isFull(instance)) && store.getState().user?.id === userId; tries++) {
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
