import { FLAGS } from '../store/schema';
import type { Kind } from '../store/settings';
import type { Row, Value } from '../store/store';
import { type Input, shortText } from './input';

/** A row as REST answers show it, with flags as true and false. */
export const asRecord = (row: Row): Record<string, Value | boolean> =>
  Object.fromEntries(Object.entries(row).map(([name, value]) => [name, FLAGS.has(name) && value !== null ? value === 1 : value]));

/** Ten years in seconds: no number that people set is higher. */
const HIGHEST = 315_360_000;
const isNumber = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0 && (value as number) <= HIGHEST;

const LONGEST: Record<string, number> = { description: 1000, avatar: 2000, voip_token: 4000 };

/** A value in stored form; nothing when the column can't hold it. */
function stored(column: string, kind: Kind, value: unknown): Value | undefined {
  if (value === null) return null;
  if (kind === 'flag' || kind === 'grant') return value === true || value === 1 ? 1 : value === false || value === 0 ? 0 : undefined;
  if (kind === 'number') return isNumber(value) ? value : undefined;
  if (kind === 'time') {
    const time = new Date(typeof value === 'string' || typeof value === 'number' ? value : Number.NaN);
    return Number.isNaN(time.getTime()) ? undefined : time.toISOString();
  }
  if (typeof value !== 'string') return undefined;
  const text = shortText(value, LONGEST[column] ?? 100);
  // Blanks would stand in the place of the people's names.
  return column === 'name' ? text.trim() || null : text;
}

/** The columns out of a request that its sender may write, in stored form. Everything else in it is left alone. */
export function writable(body: Input, columns: Record<string, Kind>): Row {
  const changes: Row = {};
  for (const [column, kind] of Object.entries(columns)) {
    const value = stored(column, kind, body[column]);
    if (value !== undefined) changes[column] = value;
  }
  return changes;
}
