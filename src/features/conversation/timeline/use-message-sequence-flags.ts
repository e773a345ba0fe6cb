import { useMemo } from 'react';
import { EMPTY_SEQUENCE_FLAGS, EMPTY_SNAPSHOT, type SequenceFlags, updateSequences } from './sequence-flags';
import { getSequenceCacheEntry, setSequenceCacheEntry } from './sequence-flags-cache';
import type { TimelineEntry } from './timeline';

/** The flags of the timeline's messages. The object is the same from one change to the next; its contents are those of the timeline. */
export function useMessageSequenceFlags(conversationId: string | undefined, timeline: TimelineEntry[]): SequenceFlags {
  return useMemo(() => {
    if (!conversationId) return EMPTY_SEQUENCE_FLAGS;
    const held = getSequenceCacheEntry(conversationId) ?? { flags: {}, snapshot: EMPTY_SNAPSHOT };
    const snapshot = updateSequences(held, timeline);
    setSequenceCacheEntry(conversationId, { flags: held.flags, snapshot }, { persist: snapshot !== held.snapshot && snapshot.length > 0 });
    return held.flags;
  }, [conversationId, timeline]);
}
