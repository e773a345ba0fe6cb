/*
 * Builds list rows from timeline entries and their sequence flags. A closure for each user id
 * keeps the newest time seen, and a pass over the timeline compares entries with it before
 * replacing it.
 */
import { useMemo } from 'react';
import { useUser } from '@/messaging/chat-store/chat-store';
import { remember, stableList } from '@/platform/stable-list';
import type { SequenceFlags } from './sequence-flags';
import type { TimelineEntry } from './timeline';

export type TimelineRow = {
  id: string;
  kind: TimelineEntry['type'];
  entry: TimelineEntry;
  isFirst: boolean;
  isLast: boolean;
  /** Whether it came from somebody else while the reader was looking on. */
  isNews: boolean;
};

type Source = Pick<TimelineRow, 'entry' | 'isFirst' | 'isLast'>;

function createRows(userId: string | undefined) {
  // Undefined until a timeline with entries has passed, so nothing in the first one counts as
  // news. With 100 here, somebody else's entry at 120 is news and one at 100 isn't.
  let newest: number | undefined;
  const toRows = stableList(
    ({ entry, isFirst, isLast }: Source) => [entry.id, contentOf(entry), isFirst, isLast],
    (source): TimelineRow => {
      const { entry } = source;
      const isOwn = entry.type === 'message' && entry.message.senderId === userId;
      return { ...source, id: entry.id, kind: entry.type, isNews: newest !== undefined && entry.createdAt > newest && !isOwn };
    },
  );
  return remember((timeline: TimelineEntry[], flags: SequenceFlags) => {
    const rows = toRows(
      timeline.map((entry) => {
        const { isFirstInSequence: isFirst = false, isLastInSequence: isLast = false } = flags[entry.id] ?? {};
        return { entry, isFirst, isLast };
      }),
    );
    // Has to follow toRows: set earlier, the entries would be compared with their own head. It
    // takes entry 0 for the newest.
    newest = timeline[0]?.createdAt;
    return rows;
  });
}

function contentOf(entry: TimelineEntry) {
  if (entry.type === 'message') return entry.message;
  return entry.type === 'date_separator' ? entry.dateText : entry.notification;
}

/** The timeline as its list draws it. A row stays the same object, and isn't drawn again, until something that it shows changes. */
export function useTimelineRows(timeline: TimelineEntry[], flags: SequenceFlags): TimelineRow[] {
  const userId = useUser()?.id;
  // Another user gets a fresh closure, without the previous user's newest time.
  const toRows = useMemo(() => createRows(userId), [userId]);
  return toRows(timeline, flags);
}
