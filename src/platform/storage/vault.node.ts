/*
 * Keeps the vault's values in memory for Node, with `entries()` asked on each call; a missing key
 * reads as null.
 */
import { entriesByDevice } from '../app/on-device.node';
import type { Vault } from './secrets.types';

const entries = entriesByDevice();

export const vault: Vault = {
  read: async (key) => entries().get(key) ?? null,
  write: async (key, value) => void entries().set(key, value),
  remove: async (key) => void entries().delete(key),
  clear: async () => entries().clear(),
};
