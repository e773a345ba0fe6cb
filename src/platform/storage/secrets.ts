import * as SecureStore from 'expo-secure-store';
import type { Secrets } from './secrets.types';

const isIos = process.env.EXPO_OS === 'ios';

/** An iPhone's entry is readable for ever when it was at first: one that is to be read earlier lies under another name. */
const nameOf = (service: string, readable: 'unlocked' | 'first-unlock') =>
  isIos && readable === 'first-unlock' ? `${service}.first-unlock` : service;
const namesOf = (service: string) => new Set([nameOf(service, 'first-unlock'), service]);

const removeUnder = (service: string, name: string) => SecureStore.deleteItemAsync(service, { keychainService: name });

async function put(service: string, entry: string, readable: 'unlocked' | 'first-unlock') {
  const name = nameOf(service, readable);
  await SecureStore.setItemAsync(service, entry, {
    keychainService: name,
    keychainAccessible:
      readable === 'unlocked' ? SecureStore.WHEN_UNLOCKED_THIS_DEVICE_ONLY : SecureStore.AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
  });
  // Last: whatever happens before, one of the two is there, and the new one is found first.
  if (name !== service) await removeUnder(service, service);
}

export const secrets: Secrets = {
  outliveApp: true,
  async read(service) {
    for (const name of namesOf(service)) {
      const entry = await SecureStore.getItemAsync(service, { keychainService: name });
      if (entry !== null) return (JSON.parse(entry) as { secret: string }).secret;
    }
    return null;
  },
  write: (service, account, secret, readable = 'unlocked') => put(service, JSON.stringify({ account, secret }), readable),
  async readEarlier(service) {
    const entry = isIos ? await SecureStore.getItemAsync(service, { keychainService: service }) : null;
    if (entry === null) return;
    // Where both are there, the end of the app has kept the former one from going.
    const isMoved = (await SecureStore.getItemAsync(service, { keychainService: nameOf(service, 'first-unlock') })) !== null;
    await (isMoved ? removeUnder(service, service) : put(service, entry, 'first-unlock'));
  },
  async remove(service) {
    for (const name of namesOf(service)) await removeUnder(service, name);
  },
};
