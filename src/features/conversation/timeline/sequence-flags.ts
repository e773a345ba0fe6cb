import type { MessageEntry, TimelineEntry } from './timeline';

export type Flags = { isFirstInSequence: boolean; isLastInSequence: boolean };

/** Where each message stands in a run of one sender's messages, by message id. "Last" is the newest of the run. */
export type SequenceFlags = Record<string, Flags>;

/** The messages, newest first, that flags were worked out for. */
export type Snapshot = { length: number; ids: string[] };
export type Sequences = { flags: SequenceFlags; snapshot: Snapshot };

export const EMPTY_SEQUENCE_FLAGS: SequenceFlags = {};
export const EMPTY_SNAPSHOT: Snapshot = { length: 0, ids: [] };
export const createSnapshot = (ids: string[]): Snapshot => ({ length: ids.length, ids });

/** Anything that isn't a message ends a run. */
const isByTheSame = ({ message }: MessageEntry, neighbour: TimelineEntry | undefined) =>
  neighbour?.type === 'message' && neighbour.message.senderId === message.senderId;

/**
 * Brings the flags that are held in step with the timeline, in place, and gives the new snapshot, or the held one when nothing has
 * changed. Every message is looked at: besides new messages, a separator may come or go between two old ones.
 */
export function updateSequences({ flags, snapshot }: Sequences, timeline: TimelineEntry[]): Snapshot {
  const ids: string[] = [];
  let isChanged = false;
  for (const [place, entry] of timeline.entries()) {
    if (entry.type !== 'message') continue;
    const isFirstInSequence = !isByTheSame(entry, timeline[place + 1]);
    const isLastInSequence = !isByTheSame(entry, timeline[place - 1]);
    const known = flags[entry.id];
    if (known?.isFirstInSequence !== isFirstInSequence || known.isLastInSequence !== isLastInSequence) {
      flags[entry.id] = { isFirstInSequence, isLastInSequence };
      isChanged = true;
    }
    isChanged ||= snapshot.ids[ids.length] !== entry.id;
    ids.push(entry.id);
  }
  if (!isChanged && ids.length === snapshot.length) return snapshot;
  const present = new Set(ids);
  for (const id of snapshot.ids) if (!present.has(id)) delete flags[id];
  return createSnapshot(ids);
}

/** @public */
export function computeSequenceFlags(timeline: TimelineEntry[]): SequenceFlags {
  const flags: SequenceFlags = {};
  updateSequences({ flags, snapshot: EMPTY_SNAPSHOT }, timeline);
  return flags;
}
