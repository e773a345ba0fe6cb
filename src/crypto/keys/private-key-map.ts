import { log } from '@/platform/basics/log';
import { secrets } from '@/platform/storage/secrets';
import { exclusively } from '@/platform/tabs/exclusively';
import { SIGNAL_KEYCHAIN } from '../constants';

/** Private keys as base64, by the number of their prekey. */
export type PrivateKeys = Record<string, string>;

/**
 * The private keys of one kind, all in one entry of the key store. Overlapping changes of it would lose keys.
 * An entry that can't be read is a failure, never an empty one: the next change would write over every key in it.
 */
function privateKeyMap(service: string, unreadable: string) {
  const write = (keys: PrivateKeys) => secrets.write(service, service, JSON.stringify(keys), 'first-unlock');

  async function read(): Promise<PrivateKeys> {
    try {
      const entry = await secrets.read(service);
      return entry ? JSON.parse(entry) : {};
    } catch (failure) {
      log.warn(unreadable, failure);
      throw failure;
    }
  }

  return {
    read,
    add: (keys: PrivateKeys) => exclusively(service, async () => write({ ...(await read()), ...keys })),
    remove: (ids: number[]) =>
      exclusively(service, async () => {
        const keys = await read();
        for (const id of ids) delete keys[id];
        await write(keys);
      }),
    /** Puts a whole set in the place of what is there. */
    replace: (keys: PrivateKeys) => exclusively(service, () => write(keys)),
    readEarlier: () => exclusively(service, () => secrets.readEarlier(service)),
    clear: () => exclusively(service, () => secrets.remove(service)),
  };
}

export const privatePreKeys = privateKeyMap(SIGNAL_KEYCHAIN.PREKEYS, '[SignalPreKeyStore] Failed to load prekeys from Keychain:');
export const privateSignedPreKeys = privateKeyMap(SIGNAL_KEYCHAIN.SIGNED_PREKEY, '[SignalSignedPreKeyStore] Failed to load from Keychain:');
