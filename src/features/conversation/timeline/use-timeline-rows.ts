import { useMemo } from 'react';
import { useUser } from '@/chat/store/chat-store';
import { remember, stableList } from '@/platform/basics/stable-list';
import type { SequenceFlags } from './sequence-flags';
import type { TimelineEntry } from './timeline';

export type TimelineRow = {
  id: string;
  /** The list recycles a row's views only for another row of the same kind. */
  kind: string;
  entry: TimelineEntry;
  isFirst: boolean;
  isLast: boolean;
  /** Whether it came from somebody else while the reader was looking on. */
  isNews: boolean;
};

type Source = Pick<TimelineRow, 'entry' | 'isFirst' | 'isLast'>;

function createRows(userId: string | undefined) {
  let newest: number | undefined;
  let arrivals = 0;
  const late = new Map<string, string>();
  const toRows = stableList(
    ({ entry, isFirst, isLast }: Source) => [entry.id, contentOf(entry), isFirst, isLast],
    (source): TimelineRow => {
      const { entry } = source;
      const { id, type } = entry;
      // Kept when the server's date replaces the device's: with another kind the row would be mounted again.
      if (newest !== undefined && entry.createdAt > newest && !late.has(id)) late.set(id, `${type} ${arrivals}`);
      const isOwn = type === 'message' && entry.message.senderId === userId;
      // New rows get a kind of their own, so that the list doesn't recycle a visible row for them.
      return { ...source, id, kind: late.get(id) ?? type, isNews: late.has(id) && !isOwn };
    },
  );
  return remember((timeline: TimelineEntry[], flags: SequenceFlags) => {
    arrivals++;
    const rows = toRows(
      timeline.map((entry) => {
        const { isFirstInSequence: isFirst = false, isLastInSequence: isLast = false } = flags[entry.id] ?? {};
        return { entry, isFirst, isLast };
      }),
    );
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
  const toRows = useMemo(() => createRows(userId), [userId]);
  return toRows(timeline, flags);
}
