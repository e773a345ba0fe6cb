import { clock } from '@/platform/basics/clock';

type Dated = { id: string; createdAt: string };

/** A stored time as milliseconds. One that can't be read, like a missing one, counts as the oldest. */
export const timeOf = (text: string | null | undefined): number => (text ? new Date(text).getTime() || 0 : 0);

// The client's own times have one form and can be compared as they stand; others may lack the milliseconds or name an offset.
const isOwnForm = (text: string) => text?.length === 24 && text.endsWith('Z');

/** Newest first. Equal times are ordered by id everywhere, or screens disagree and paging skips messages. */
export function newestFirst(a: Dated, b: Dated): number {
  if (a.createdAt !== b.createdAt) {
    if (isOwnForm(a.createdAt) && isOwnForm(b.createdAt)) return a.createdAt < b.createdAt ? 1 : -1;
    const difference = timeOf(b.createdAt) - timeOf(a.createdAt);
    if (difference) return difference;
  }
  return a.id === b.id ? 0 : a.id < b.id ? 1 : -1;
}

/** The date of a message that is written now. An answer never stands above its question, whosever clock is wrong. */
export function dateAfter(newestSeen: Dated | undefined): string {
  const after = timeOf(newestSeen?.createdAt) + 1;
  return after > clock.now() ? new Date(after).toISOString() : clock.iso();
}
