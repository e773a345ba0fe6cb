/*
 * Holds text values in a map in memory, so nothing outlasts the process.
 */
import type { KeyValue } from './key-value.types';

const entries = new Map<string, string>();

export const keyValue: KeyValue = {
  read: async (key) => entries.get(key) ?? null,
  write: async (key, value) => void entries.set(key, value),
  remove: async (key) => void entries.delete(key),
};
