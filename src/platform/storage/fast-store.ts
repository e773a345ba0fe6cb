import type { FastStore } from './key-value.types';
import { openStore } from './open-store';

export function openFastStore(name: string): FastStore {
  const store = openStore({ id: name });
  return {
    read: (key) => store.getString(key),
    write: (key, value) => store.set(key, value),
    remove: (key) => void store.remove(key),
    keys: () => store.getAllKeys(),
    clear: () => store.clearAll(),
  };
}
