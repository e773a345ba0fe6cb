/*
 * Opens the encrypted store at the first use and shares it among all later calls.
 */
import { getRandomBytes } from 'expo-crypto';
import type { MMKV } from 'react-native-mmkv';
import { openStore } from './open-store';
import { secrets } from './secrets';
import type { Vault } from './secrets.types';

const SERVICE = 'mivra-vault-key';
let opened: Promise<MMKV> | undefined;

/** The file is encrypted under a random key that lives in the system key store. */
async function openNow() {
  let key = await secrets.read(SERVICE);
  if (!key) {
    // Padding keeps two digits for each byte: 5 becomes "05", so 16 bytes always give 32
    // characters.
    key = Array.from(getRandomBytes(16), (byte) => byte.toString(16).padStart(2, '0')).join('');
    // Stored before the file is opened: if this fails, nothing gets encrypted under a key that is
    // lost.
    await secrets.write(SERVICE, 'vault', key, 'first-unlock');
  }
  return openStore({ id: 'mivra-vault', encryptionKey: key, encryptionType: 'AES-256' });
}

const open = () => {
  // Callers share one promise, or two early ones could each make a key. A failure resets it, so
  // the next call tries again.
  opened ??= openNow().catch((failure) => {
    opened = undefined;
    throw failure;
  });
  return opened;
};

export const vault: Vault = {
  read: async (key) => (await open()).getString(key) ?? null,
  write: async (key, value) => (await open()).set(key, value),
  remove: async (key) => void (await open()).remove(key),
  clear: async () => (await open()).clearAll(),
};
