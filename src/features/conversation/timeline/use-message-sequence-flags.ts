import { useMemo } from 'react';
import { EMPTY_SEQUENCE_FLAGS, EMPTY_SNAPSHOT, type SequenceFlags, updateSequences } from './sequence-flags';
import { createSequenceCacheEntry, getSequenceCacheEntry, setSequenceCacheEntry } from './sequence-flags-cache';
import type { TimelineEntry } from './timeline';

/** The flags of the timeline's messages. The object is the same from one change to the next; its contents are those of the timeline. */
export function useMessageSequenceFlags(conversationId: string | undefined, timeline: TimelineEntry[]): SequenceFlags {
  return useMemo(() => {
    if (!conversationId) return EMPTY_SEQUENCE_FLAGS;
    const held = getSequenceCacheEntry(conversationId) ?? createSequenceCacheEntry({}, EMPTY_SNAPSHOT, 0);
    const snapshot = updateSequences(held, timeline);
    const persist = snapshot !== held.snapshot && snapshot.length > 0;
    setSequenceCacheEntry(conversationId, { ...held, snapshot }, { persist });
    return held.flags;
  }, [conversationId, timeline]);
}
