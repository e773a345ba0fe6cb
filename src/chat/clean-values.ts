import { KEPT_HERE } from '@/data/schema/attachment-metadata';
import { isId } from '@/platform/basics/ids';
import { isRecord } from '@/platform/basics/is-record';
import { fileNameOf } from '@/platform/disk/file-name';
import { LONGEST_TEXT } from './chat-message';

export type Fields = Record<string, unknown>;
/** Gives the value as it may come in from another device, or nothing for one of a wrong kind. */
export type Reader<Value> = (value: unknown) => Value | undefined;

/** Says something only on the device that wrote it: taken over, it would point at whatever lies there on this one. */
const DEVICE_ONLY = new Set([...KEPT_HERE, 'localCipherPath', 'forwardTempSourcePath', 'follows']);

export const isWebAddress = (value: unknown) => typeof value === 'string' && /^https?:\/\//i.test(value);

/** So many can be drawn without freezing the screen. */
const MOST_RECORDS = 1000;

/** Nothing of ours is nested deeper; what is, was made to break its readers. SQLite's JSON gives up at a thousand levels. */
const DEEPEST = 20;

/** What may be drawn of a text that somebody else wrote. */
export const fitting = (text: string) => (text.length > LONGEST_TEXT ? `${text.slice(0, LONGEST_TEXT)}…` : text);

/** Free-form data, down to where nothing of ours goes any more. */
function cleanData(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return fitting(value);
  if (depth === DEEPEST) return undefined;
  if (Array.isArray(value)) return value.slice(0, MOST_RECORDS).map((inner) => cleanData(inner, depth + 1));
  if (!isRecord(value)) return value;
  const kept = Object.entries(value).filter(([key, inner]) => !DEVICE_ONLY.has(key) && (!/url$/i.test(key) || isWebAddress(inner)));
  return Object.fromEntries(
    kept
      .slice(0, MOST_RECORDS)
      .map(([key, inner]) => [
        key,
        typeof inner === 'string' && /file_?name$/i.test(key) ? fileNameOf(inner) : cleanData(inner, depth + 1),
      ]),
  );
}

export const id: Reader<string> = (value) => (isId(value) ? value : undefined);
export const text: Reader<string> = (value) => (typeof value === 'string' ? fitting(value) : undefined);
export const count: Reader<number> = (value) => (Number.isSafeInteger(value) ? (value as number) : undefined);
export const flag: Reader<boolean> = (value) => (value === true || value === 1 ? true : value === false || value === 0 ? false : undefined);
export const data: Reader<Fields> = (value) => (isRecord(value) ? (cleanData(value) as Fields) : undefined);
export const records: Reader<Fields[]> = (value) =>
  Array.isArray(value)
    ? (value
        .slice(-MOST_RECORDS)
        .filter(isRecord)
        .map((record) => cleanData(record)) as Fields[])
    : undefined;
export const oneOf =
  <Value extends string>(...values: Value[]): Reader<Value> =>
  (value) =>
    values.find((known) => known === value);

export const moment: Reader<string> = (value) => {
  const isTime = typeof value === 'string' || typeof value === 'number' || value instanceof Date;
  const time = isTime ? new Date(value) : undefined;
  if (!time || Number.isNaN(time.getTime())) return undefined;
  return typeof value === 'string' ? value : time.toISOString();
};
