import * as SecureStore from 'expo-secure-store';
import type { Secrets } from './secrets.types';

export const secrets: Secrets = {
  outliveApp: true,
  async read(service) {
    const entry = await SecureStore.getItemAsync(service, { keychainService: service });
    return entry === null ? null : (JSON.parse(entry) as { secret: string }).secret;
  },
  write: (service, account, secret, readable = 'unlocked') =>
    SecureStore.setItemAsync(service, JSON.stringify({ account, secret }), {
      keychainService: service,
      keychainAccessible:
        readable === 'unlocked' ? SecureStore.WHEN_UNLOCKED_THIS_DEVICE_ONLY : SecureStore.AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
    }),
  remove: (service) => SecureStore.deleteItemAsync(service, { keychainService: service }),
};
