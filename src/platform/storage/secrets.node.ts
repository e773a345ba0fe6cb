/*
 * Keeps secrets in memory for Node: `entries()` is asked on each call, entries lie under the
 * service name, and account and readability are ignored.
 */
import { entriesByDevice } from '../app/on-device.node';
import type { Secrets } from './secrets.types';

const entries = entriesByDevice();

export const secrets: Secrets = {
  outliveApp: true,
  read: async (service) => entries().get(service) ?? null,
  write: async (service, _account, secret) => void entries().set(service, secret),
  readEarlier: async () => {},
  remove: async (service) => void entries().delete(service),
};
