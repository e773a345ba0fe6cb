import { keyValue } from '@/platform/key-value';
import { log } from '@/platform/log';
import { secrets } from '@/platform/secrets';
import { vault } from '@/platform/vault';
import { deleteAuthToken } from './auth-token';

/** What a signed-in person leaves on the device, by who holds it. */
type Step = () => unknown;

const OWED = 'mivra-owed-clearing';
const LAST_USER = 'mivra-last-user';

/** The device's private keys. They outlive a sign-out, so that the same person finds their identity again. */
const KEY_SERVICES = [
  'mivra-signal-identity',
  'mivra-signal-prekeys',
  'mivra-signal-signed-prekey',
  'mivra-backup-key',
  'mivra-backup-key-salt',
];

const removeKeys = async () => {
  for (const service of KEY_SERVICES) await secrets.remove(service);
};

const steps = new Map<string, Step>([
  ['token', deleteAuthToken],
  ['vault', () => vault.clear()],
]);

/** Whoever keeps something of the signed-in person names here how it is emptied. */
export const onClearPersonalData = (name: string, step: Step) => void steps.set(name, step);

async function run(names: string[]) {
  const owed: string[] = [];
  for (const name of names) {
    try {
      await (name === 'keys' ? removeKeys() : steps.get(name)?.());
    } catch (failure) {
      log.error(`Clearing "${name}" failed and is owed:`, failure);
      owed.push(name);
    }
  }
  // Keys are removed only for somebody else, whose next try runs every step again.
  const later = owed.filter((name) => name !== 'keys');
  if (later.length) await keyValue.write(OWED, JSON.stringify(later));
  else await keyValue.remove(OWED);
  return owed;
}

/** Empties everything that belongs to the person who signs out. What fails is done at the next start or before the next session. */
export const clearPersonalData = async () => void (await run([...steps.keys()]));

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
    const owed = await run([...steps.keys(), 'keys']);
    if (owed.length) throw new Error("Couldn't remove the last person's data from this device. Please try again.");
  } else {
    await settleOwedClearing();
    // What still can't be cleared belongs to this very person. Clearing it after the sign-in would end their session.
    await keyValue.remove(OWED);
  }
  await keyValue.write(LAST_USER, userId);
}
