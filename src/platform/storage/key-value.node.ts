import { entriesByDevice } from '../app/on-device.node';
import type { KeyValue } from './key-value.types';

const entries = entriesByDevice();

export const keyValue: KeyValue = {
  read: async (key) => entries().get(key) ?? null,
  write: async (key, value) => void entries().set(key, value),
  remove: async (key) => void entries().delete(key),
  removeAll: async (part) => {
    for (const key of [...entries().keys()]) if (key.includes(part)) entries().delete(key);
  },
};
