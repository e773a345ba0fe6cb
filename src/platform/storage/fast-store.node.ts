import type { FastStore } from './key-value.types';

const stores = new Map<string, Map<string, string>>();

export function openFastStore(name: string): FastStore {
  const entries = stores.get(name) ?? new Map<string, string>();
  stores.set(name, entries);
  return {
    read: (key) => entries.get(key),
    write: (key, value) => void entries.set(key, value),
    remove: (key) => void entries.delete(key),
    keys: () => [...entries.keys()],
    clear: () => entries.clear(),
  };
}
