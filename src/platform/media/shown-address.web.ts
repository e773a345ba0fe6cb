import { useEffect, useSyncExternalStore } from 'react';
import { fileAt } from '../files/file-system.web';
import { pickedFile } from '../files/picked-files.web';
import { harmlessFile } from './harmless-file.web';
import type { UseShownAddress } from './shown-address.types';

type Lent = { url: string; users: number };

/** A file that was on the screen a moment ago shows at once when it comes back. */
const MOST_IDLE = 300;
const lent = new Map<string, Lent>();
const listeners = new Set<() => void>();

const listen = (listener: () => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

function borrow(address: string) {
  const entry = lent.get(address) ?? { url: '', users: 0 };
  entry.users++;
  lent.delete(address);
  lent.set(address, entry);
  if (entry.url || entry.users > 1) return;
  const path = isPicked(address) ? address : decodeURI(address.slice('file://'.length));
  fileAt(path)
    .then(harmlessFile)
    .then(
      (file) => {
        entry.url = URL.createObjectURL(file);
        for (const listener of listeners) listener();
      },
      // The view that shows it says what is missing.
      () => {
        entry.url = 'data:,';
        for (const listener of listeners) listener();
      },
    );
}

function giveBack(address: string) {
  const entry = lent.get(address);
  if (!entry) return;
  entry.users--;
  const idle = [...lent].filter(([, { users }]) => !users);
  for (const [oldest, { url }] of idle.slice(0, Math.max(0, idle.length - MOST_IDLE))) {
    lent.delete(oldest);
    URL.revokeObjectURL(url);
  }
}

const isPicked = (address: string) => pickedFile(address) !== undefined;

export const useShownAddress: UseShownAddress = (address) => {
  const isFile = address.startsWith('file://') || isPicked(address);
  useEffect(() => {
    if (!isFile) return;
    borrow(address);
    return () => giveBack(address);
  }, [address, isFile]);
  const url = useSyncExternalStore(listen, () => lent.get(address)?.url ?? '');
  return isFile ? url : address;
};
