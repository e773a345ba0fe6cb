import { PowerSyncManager } from '@/data/power-sync-manager';
import { exclusively } from '@/platform/app/exclusively';
import { log } from '@/platform/basics/log';
import { clearingSteps, onClearPersonalData } from '@/platform/basics/personal-data';
import { workQueue } from '@/platform/basics/work-queue';
import { keyValue } from '@/platform/storage/key-value';
import { secrets } from '@/platform/storage/secrets';
import { deleteAuthToken } from './auth-token';
import { clearVault } from './session';

const OWED = 'mivra-owed-clearing';
const LAST_USER = 'mivra-last-user';

/** The device's private keys. They outlive a sign-out, so that the same person finds their identity again. */
export const DEVICE_KEY_SERVICES = [
  'mivra-signal-identity',
  'mivra-signal-prekeys',
  'mivra-signal-signed-prekey',
  'mivra-backup-key',
  'mivra-backup-key-salt',
];

/** Waits for whatever still works on the last person's keys, lest it put them back. */
const removeKeys = () =>
  exclusively('device keys', async () => {
    for (const service of DEVICE_KEY_SERVICES) await secrets.remove(service);
  });

onClearPersonalData('vault', clearVault);
onClearPersonalData('token', deleteAuthToken);
onClearPersonalData('push token', () => keyValue.remove('fcmToken'));
onClearPersonalData('database', () => PowerSyncManager.getInstance().clearInPlace());

const queue = workQueue();

const run = (names: string[]) =>
  queue('clearing', async () => {
    // Keys are removed only for somebody else, whose next try runs every step again.
    const remember = (owed: string[]) => {
      const later = owed.filter((name) => name !== 'keys');
      return later.length ? keyValue.write(OWED, JSON.stringify(later)) : keyValue.remove(OWED);
    };
    // Written down first: the app may be closed in the middle.
    await remember(names).catch((failure) => log.error('What has to be cleared could not be written down:', failure));
    const owed: string[] = [];
    for (const name of names) {
      try {
        await (name === 'keys' ? removeKeys() : clearingSteps.get(name)?.());
      } catch (failure) {
        log.error(`Clearing "${name}" failed and is owed:`, failure);
        owed.push(name);
      }
    }
    await remember(owed).catch((failure) => log.error('What is still to be cleared could not be written down:', failure));
    return owed;
  });

/** Empties everything that belongs to the person who signs out. What fails is done at the next start or before the next session. */
export const clearPersonalData = async () => void (await run([...clearingSteps.keys()]));

const SNAPSHOTS = ['home list', 'open conversation', 'conversation snapshots', 'runs of messages'];

/** Forgets what would stand on the screen at once. Another window may have written it anew while its person signed out. */
export const clearSnapshots = () => {
  for (const name of SNAPSHOTS) void clearingSteps.get(name)?.();
};

/** Runs what an earlier clearing still owes. */
export async function settleOwedClearing() {
  const owed = await keyValue.read(OWED);
  if (owed) await run(JSON.parse(owed));
}

/**
 * Comes before a new session is stored. Someone else than the last person must find nothing of them, also when that session merely
 * expired, so this fails when something of it can't be removed.
 */
export async function prepareDeviceFor(userId: string) {
  const last = await keyValue.read(LAST_USER);
  if (last && last !== userId) {
    const owed = await run([...clearingSteps.keys(), 'keys']);
    if (owed.length) throw new Error("Couldn't remove the last person's data from this device. Please try again.");
  } else {
    await settleOwedClearing();
    // What still can't be cleared belongs to this very person. Clearing it after the sign-in would end their session.
    await keyValue.remove(OWED);
  }
  await keyValue.write(LAST_USER, userId);
}
