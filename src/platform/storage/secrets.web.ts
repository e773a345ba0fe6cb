/*
 * Keeps secrets in the browser's sealed store; account and readability are ignored, and
 * `readEarlier` has nothing to move.
 */
import { openSealedStore } from './sealed-store.web';
import type { Secrets } from './secrets.types';

const store = openSealedStore('mivra-secrets');

export const secrets: Secrets = {
  outliveApp: false,
  read: (service) => store.read(service),
  write: (service, _account, secret) => store.write(service, secret),
  readEarlier: async () => {},
  remove: (service) => store.remove(service),
};
