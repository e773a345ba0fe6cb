import { localFormat } from '@/platform/app/time-zone';

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

// Birthdays are stored as midnight at this offset, and shown as that day wherever the reader is.
const BIRTHDAY_OFFSET_MS = 19_800_000;

/** A birthday, stored in seconds, as a moment that falls on its day at Greenwich. */
export const birthdayOf = (seconds: number) => new Date(seconds * 1000 + BIRTHDAY_OFFSET_MS);

/** A birthday, stored in seconds, as "Jan 1, 1970". */
export function formatDateFromUnix(seconds: number): string {
  const day = birthdayOf(seconds);
  if (Number.isNaN(day.getTime())) return '';
  return `${MONTHS[day.getUTCMonth()]} ${day.getUTCDate()}, ${day.getUTCFullYear()}`;
}

/** A day of this year or of a late one, such as "Jan 2". */
export const formatDay = (date: Date) => `${MONTHS[date.getMonth()]} ${date.getDate()}`;

/** Such as "1 message" or "2 messages". */
export const countOf = (count: number, what: string) => (count === 1 ? `1 ${what}` : `${count} ${what}s`);

export function formatFileSize(bytes: number): string {
  let size = bytes;
  let unit = 0;
  while (size >= 1024 && unit < UNITS.length - 1) {
    size /= 1024;
    unit++;
  }
  return `${Math.round(size)} ${UNITS[unit]}`;
}

/** The server names some times in seconds, others in milliseconds. */
export const toMs = (value: number) => (value < 1_000_000_000_000 ? value * 1000 : value);

/** Such as "09:05", as people write it where the device is. */
export const formatTimeOfDay = localFormat(undefined, { hour: '2-digit', minute: '2-digit' });
