import { clock } from '../basics/clock';
import { isRecord } from '../basics/is-record';
import { log } from '../basics/log';
import { openFastStore } from './fast-store';
import type { FastStore } from './key-value.types';

type Options = {
  /** the store's name; its text lies under the name with "-v1" */
  name: string;
  /** what stands before its words in the log */
  logName: string;
  capacity: number;
  maxAgeMs: number;
  /** Whether a stored value has the entry's own parts. */
  isEntry: (value: Record<string, unknown>) => boolean;
  openStore?: () => FastStore;
};

/** The entries used last, by id, the least recent first. They outlive a restart as long as the storage works. */
export function openRecentEntries<Entry extends { updatedAt: number }>(options: Options) {
  const { name, logName, capacity, maxAgeMs, isEntry, openStore = () => openFastStore(name) } = options;
  const key = `${name}-v1`;
  let opened: { store?: FastStore; entries: Map<string, Entry> } | undefined;

  const isFresh = (pair: unknown): pair is [string, Entry] =>
    Array.isArray(pair) &&
    pair.length === 2 &&
    typeof pair[0] === 'string' &&
    isRecord(pair[1]) &&
    typeof pair[1].updatedAt === 'number' &&
    clock.now() - pair[1].updatedAt <= maxAgeMs &&
    isEntry(pair[1]);

  function read(store: FastStore): Map<string, Entry> {
    try {
      const stored: unknown = JSON.parse(store.read(key) ?? 'null');
      if (!isRecord(stored) || stored.version !== 1 || !Array.isArray(stored.entries)) return new Map();
      const fresh = stored.entries.filter(isFresh);
      return new Map(fresh.sort(([, a], [, b]) => a.updatedAt - b.updatedAt).slice(-capacity));
    } catch (failure) {
      log.warn(`[${logName}] Failed to read cache`, failure);
      return new Map();
    }
  }

  const open = () => {
    if (opened) return opened;
    try {
      const store = openStore();
      opened = { store, entries: read(store) };
    } catch (failure) {
      log.warn(`[${logName}] The storage failed to initialise`, failure);
      opened = { entries: new Map() };
    }
    return opened;
  };

  return {
    get: (id: string): Entry | undefined => open().entries.get(id),
    /** Makes the entry the most recent one, in memory; `write` stores all. */
    put(id: string, entry: Entry) {
      const { entries } = open();
      entries.delete(id);
      entries.set(id, entry);
      const [oldest] = entries.keys();
      if (entries.size > capacity && oldest !== undefined) entries.delete(oldest);
    },
    write() {
      const { store, entries } = open();
      try {
        store?.write(key, JSON.stringify({ version: 1, entries: [...entries] }));
      } catch (failure) {
        log.warn(`[${logName}] Failed to persist cache`, failure);
      }
    },
    clear() {
      opened?.entries.clear();
      (opened?.store ?? openStore()).clear();
    },
  };
}
