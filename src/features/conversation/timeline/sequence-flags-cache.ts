import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { clock } from '@/platform/basics/clock';
import { isRecord } from '@/platform/basics/is-record';
import { openRecentEntries } from '@/platform/storage/recent-entries';
import type { SequenceFlags, Sequences, Snapshot } from './sequence-flags';

export type SequenceCacheEntry = Sequences & { updatedAt: number };

export const createSequenceCacheEntry = (flags: SequenceFlags, snapshot: Snapshot, updatedAt = clock.now()): SequenceCacheEntry => ({
  flags,
  snapshot,
  updatedAt,
});

/** Writing takes longer than working the flags out, so it waits until the change has been drawn. */
const WRITE_DELAY_MS = 1000;

const isFlags = (value: unknown) =>
  isRecord(value) &&
  Object.values(value).every(
    (flags) => isRecord(flags) && typeof flags.isFirstInSequence === 'boolean' && typeof flags.isLastInSequence === 'boolean',
  );

const isSnapshot = (value: unknown) =>
  isRecord(value) && Array.isArray(value.ids) && value.length === value.ids.length && value.ids.every((id) => typeof id === 'string');

const cache = openRecentEntries<SequenceCacheEntry>({
  name: 'message-sequence-flags-cache',
  logName: 'messageSequenceFlagsCache',
  capacity: 32,
  maxAgeMs: 24 * 60 * 60 * 1000,
  isEntry: ({ flags, snapshot }) => isFlags(flags) && isSnapshot(snapshot),
});

let waiting: ReturnType<typeof setTimeout> | undefined;

export const getSequenceCacheEntry = cache.get;

/** the conversations whose entries were set since the start */
const own = new Set<string>();
/** Whether the conversation's entry is still the one from before the start. @public */
export const isHydratedSequenceCacheEntry = (conversationId: string) => Boolean(cache.get(conversationId)) && !own.has(conversationId);

/** `persist` is for entries that have changed; any other is only moved to the most recent place. */
export function setSequenceCacheEntry(conversationId: string, entry: SequenceCacheEntry, { persist = true, refreshTimestamp = true } = {}) {
  cache.put(conversationId, refreshTimestamp ? createSequenceCacheEntry(entry.flags, entry.snapshot) : entry);
  own.add(conversationId);
  if (persist) waiting ??= setTimeout(persistMessageSequenceFlagsCache, WRITE_DELAY_MS);
}

export function persistMessageSequenceFlagsCache() {
  if (!waiting) return;
  clearTimeout(waiting);
  waiting = undefined;
  cache.write();
}

onClearPersonalData('runs of messages', () => {
  clearTimeout(waiting);
  waiting = undefined;
  own.clear();
  cache.clear();
});
