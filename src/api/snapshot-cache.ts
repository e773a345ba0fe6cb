/*
 * Keeps copies of conversations in a map in memory and writes the whole map to a fast store at
 * each change. The store is opened and read at the first use, and when that fails the cache goes
 * on in memory alone. One instance is shared by the module's exports and is emptied together with
 * the other personal data.
 */
import type { ChatConversation } from '@/messaging/chat-message';
import { clock } from '@/platform/clock';
import { openFastStore } from '@/platform/fast-store';
import type { FastStore } from '@/platform/key-value.types';
import { log } from '@/platform/log';
import { onClearPersonalData } from './personal-data';

type Entry = { conversation: ChatConversation; updatedAt: number };

const NAME = 'conversation-snapshot-cache';
const KEY = 'conversation-snapshot-cache-v1';
const CAPACITY = 64;
const MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * Keeps a caller's later changes out of the cache, and the other way round. Going through JSON, it
 * drops undefined fields and turns dates into text.
 */
const copy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));
const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);

function isFresh(pair: unknown): pair is [string, Entry] {
  if (!Array.isArray(pair) || pair.length !== 2) return false;
  const [id, entry] = pair;
  if (typeof id !== 'string' || !isRecord(entry) || typeof entry.updatedAt !== 'number') return false;
  return clock.now() - entry.updatedAt <= MAX_AGE_MS && isRecord(entry.conversation) && typeof entry.conversation.id === 'string';
}

function load(store: FastStore): Map<string, Entry> {
  try {
    const stored: unknown = JSON.parse(store.read(KEY) ?? 'null');
    if (!isRecord(stored) || stored.version !== 1 || !Array.isArray(stored.entries)) return new Map();
    const fresh = stored.entries.filter(isFresh);
    // Order of use starts anew from the time of writing; of 70 fresh entries the 6 oldest are
    // dropped.
    return new Map(fresh.sort(([, a], [, b]) => a.updatedAt - b.updatedAt).slice(-CAPACITY));
  } catch (failure) {
    log.warn('[conversationSnapshotCache] Failed to read cache', failure);
    return new Map();
  }
}

/** The last known state of the conversations opened lately, so that one shows its name and people before any query has run. */
export function createSnapshotCache(openStore = () => openFastStore(NAME)) {
  let opened: { store?: FastStore; entries: Map<string, Entry> } | undefined;

  const open = () => {
    if (opened) return opened;
    try {
      const store = openStore();
      opened = { store, entries: load(store) };
    } catch (failure) {
      log.warn('[conversationSnapshotCache] The storage failed to initialise', failure);
      opened = { entries: new Map() };
    }
    return opened;
  };

  /** The map's order is the order of use, the least recent first. */
  const use = (entries: Map<string, Entry>, id: string, entry: Entry) => {
    // Setting a key that exists would leave it at its old place, so it is removed first.
    entries.delete(id);
    entries.set(id, entry);
    const [oldest] = entries.keys();
    if (entries.size > CAPACITY && oldest !== undefined) entries.delete(oldest);
  };

  return {
    getConversationSnapshot(id: string): ChatConversation | null {
      const { entries } = open();
      const entry = entries.get(id);
      if (!entry) return null;
      // Moves the entry to the end but keeps its `updatedAt`, so reading doesn't lengthen its
      // seven days.
      use(entries, id, entry);
      return copy(entry.conversation);
    },
    setConversationSnapshot(id: string, conversation: ChatConversation | null | undefined) {
      if (!id || !conversation?.id) return;
      const { store, entries } = open();
      use(entries, id, { conversation: copy(conversation), updatedAt: clock.now() });
      try {
        store?.write(KEY, JSON.stringify({ version: 1, entries: [...entries] }));
      } catch (failure) {
        log.warn('[conversationSnapshotCache] Failed to persist cache', failure);
      }
    },
    clear() {
      opened?.entries.clear();
      // If no store is open yet, one is opened just to be emptied, as it may hold entries from an
      // earlier run.
      (opened?.store ?? openStore()).clear();
    },
  };
}

const conversationSnapshotCache = createSnapshotCache();
export const { getConversationSnapshot, setConversationSnapshot } = conversationSnapshotCache;

onClearPersonalData('conversation snapshots', conversationSnapshotCache.clear);
