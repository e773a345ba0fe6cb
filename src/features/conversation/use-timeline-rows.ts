import { useMemo, useState } from 'react';
import { stableList } from '@/platform/stable-list';
import type { SequenceFlags } from './sequence-flags';
import type { TimelineEntry } from './timeline';

export type TimelineRow = { id: string; kind: TimelineEntry['type']; entry: TimelineEntry; isFirst: boolean; isLast: boolean };

/** The timeline as its list draws it. A row stays the same object, and isn't drawn again, until something that it shows changes. */
export function useTimelineRows(timeline: TimelineEntry[], flags: SequenceFlags): TimelineRow[] {
  const [toRows] = useState(() =>
    stableList(
      ({ entry, isFirst, isLast }: Omit<TimelineRow, 'id' | 'kind'>) => [entry.id, contentOf(entry), isFirst, isLast],
      (row): TimelineRow => ({ ...row, id: row.entry.id, kind: row.entry.type }),
    ),
  );
  return useMemo(() => {
    const rows = timeline.map((entry) => {
      const { isFirstInSequence: isFirst = false, isLastInSequence: isLast = false } = flags[entry.id] ?? {};
      return { entry, isFirst, isLast };
    });
    return toRows(rows);
  }, [timeline, flags, toRows]);
}

function contentOf(entry: TimelineEntry) {
  if (entry.type === 'message') return entry.message;
  return entry.type === 'date_separator' ? entry.dateText : entry.notification;
}
