import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { clock } from '@/platform/basics/clock';
import { isRecord } from '@/platform/basics/is-record';
import { openRecentEntries } from '@/platform/storage/recent-entries';
import type { Sequences } from './sequence-flags';

export type SequenceCacheEntry = Sequences & { updatedAt: number };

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

/** `persist` is for entries that have changed; any other is only moved to the most recent place. */
export function setSequenceCacheEntry(conversationId: string, { flags, snapshot }: Sequences, { persist = true } = {}) {
  cache.put(conversationId, { flags, snapshot, updatedAt: clock.now() });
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
  cache.clear();
});
