import { PowerSyncManager } from '@/data/power-sync-manager';
import { clearingSteps, onClearPersonalData } from '@/platform/basics/clearing-steps';
import { log } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';
import { secrets } from '@/platform/storage/secrets';
import { exclusively } from '@/platform/tabs/exclusively';
import { deleteAuthToken } from './auth-token';
import { lastUser } from './last-user';
import { clearVault } from './session';

const OWED = 'mivra-owed-clearing';

/** The device's private keys. They outlive a sign-out, so that the same person finds their identity again. */
export const DEVICE_KEY_SERVICES = [
  'mivra-signal-identity',
  'mivra-signal-prekeys',
  'mivra-signal-signed-prekey',
  'mivra-signal-trust',
  'mivra-backup-key',
  'mivra-backup-key-salt',
];

/**
 * What outlives a sign-out: the keys, and settings that are stored under the person's id. Waits for whatever still works on the keys, lest
 * it put them back.
 */
const forgetUser = (userId: string) =>
  exclusively('device keys', async () => {
    for (const service of DEVICE_KEY_SERVICES) await secrets.remove(service);
    await keyValue.removeAll(userId);
  });

/** Empties the whole encrypted store and the database. */
export async function clearStorage() {
  await clearVault();
  await PowerSyncManager.getInstance().clearInPlace();
}

onClearPersonalData('storage', clearStorage);
onClearPersonalData('token', deleteAuthToken);
onClearPersonalData('push token', () => keyValue.remove('fcmToken'));

/** What a full store didn't take. It holds until the app ends. */
let unwritten: string[] = [];

async function owe(names: string[]) {
  unwritten = names;
  await (names.length ? keyValue.write(OWED, JSON.stringify(names)) : keyValue.remove(OWED));
  unwritten = [];
}

const owed = async (): Promise<string[]> => [...new Set([...unwritten, ...JSON.parse((await keyValue.read(OWED)) ?? '[]')])];

/**
 * Writes down that everything which belongs to the person has to go, for whoever settles it: the app may be closed in the middle. Whoever
 * keeps something of theirs has named it with `onClearPersonalData`.
 */
export const oweClearing = () =>
  owe([...clearingSteps.keys()]).catch((failure) => log.error('What has to be cleared could not be written down:', failure));

export const isClearingOwed = async () => (await owed()).length > 0;

/**
 * Empties what an ended session has left. One window does it and the others wait, also with a sign-in, so that nothing of the next
 * person's goes with it. What fails stays owed, and is given back.
 */
export const settleOwedClearing = () =>
  exclusively('clearing', async () => {
    const clear = async (name: string) => {
      try {
        await clearingSteps.get(name)?.();
        return [];
      } catch (failure) {
        log.error(`Clearing "${name}" failed and is owed:`, failure);
        return [name];
      }
    };
    let failed = (await Promise.all((await owed()).map(clear))).flat();
    // On a full device the others have made room.
    if (failed.length) failed = (await Promise.all(failed.map(clear))).flat();
    await owe(failed).catch((failure) => log.error('What is still to be cleared could not be written down:', failure));
    return failed;
  });

const SNAPSHOTS = ['home list', 'open conversation', 'conversation snapshots', 'runs of messages'];

/** Forgets what would stand on the screen at once. Another window may have written it anew while its person signed out. */
export const clearSnapshots = () => {
  for (const name of SNAPSHOTS) void clearingSteps.get(name)?.();
};

/**
 * Comes before a new session is stored. Someone else than the last person must find nothing of them, also when that session merely
 * expired, so this fails when something of it can't be removed.
 */
export async function prepareDeviceFor(userId: string) {
  const last = await lastUser.read();
  if (last && last !== userId) {
    await oweClearing();
    const failed = await settleOwedClearing();
    const isForgotten = await forgetUser(last).then(
      () => true,
      (failure) => log.error("The last person's keys could not be removed:", failure),
    );
    if (failed.length || !isForgotten) throw new Error("Couldn't remove the last person's data from this device. Please try again.");
  } else {
    await settleOwedClearing();
    // What still can't be cleared belongs to this very person. Clearing it after the sign-in would end their session.
    await owe([]);
  }
  await lastUser.write(userId);
}
