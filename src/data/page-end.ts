import { and, asc, type Column, desc, eq, gt, gte, lt, lte, or, type SQL } from 'drizzle-orm';
import { type Moment, timeText } from './time-text';

type Timeline = { createdAt: Column; id: Column };

/** Where a page ended: its last row. A time alone skips the other rows of the same moment, such as the rest of an album. */
export type PageEnd = { createdAt: string; id: string };

const isPageEnd = (from: Moment | PageEnd): from is PageEnd => typeof from === 'object' && 'id' in from;

/** Rows of one moment are ordered by id, in lists and between pages. */
export const newestFirst = ({ createdAt, id }: Timeline) => [desc(createdAt), desc(id)];
export const oldestFirst = ({ createdAt, id }: Timeline) => [asc(createdAt), asc(id)];

export function olderThan({ createdAt, id }: Timeline, from: Moment | PageEnd | null | undefined): SQL | undefined {
  if (!from) return undefined;
  if (!isPageEnd(from)) return lt(createdAt, timeText(from));
  return and(lte(createdAt, from.createdAt), or(lt(createdAt, from.createdAt), and(eq(createdAt, from.createdAt), lt(id, from.id))));
}

export function newerThan({ createdAt, id }: Timeline, from: Moment | PageEnd | null | undefined): SQL | undefined {
  if (!from) return undefined;
  if (!isPageEnd(from)) return gt(createdAt, timeText(from));
  return and(gte(createdAt, from.createdAt), or(gt(createdAt, from.createdAt), and(eq(createdAt, from.createdAt), gt(id, from.id))));
}
