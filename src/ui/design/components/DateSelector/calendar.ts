/** A day as "YYYY-MM-DD", a month as "YYYY-MM": without a time zone, and in order as they stand. */
export type Day = string;
export type Month = string;

const MONTHS = 'January February March April May June July August September October November December'.split(' ');

const pad = (value: number, length = 2) => String(value).padStart(length, '0');

export const utcDay = (date: Date): Day => `${pad(date.getUTCFullYear(), 4)}-${pad(date.getUTCMonth() + 1)}-${pad(date.getUTCDate())}`;
export const localDay = (date: Date): Day => `${pad(date.getFullYear(), 4)}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`;

export const monthOf = (day: Day): Month => day.slice(0, 7);
const lastDate = (year: number, month: number) => new Date(Date.UTC(year, month, 0)).getUTCDate();

/** The same date in another month, or that month's last day. */
export function addMonths(day: Day, months: number): Day {
  const [year = 0, month = 1, date = 1] = day.split('-').map(Number);
  const count = year * 12 + month - 1 + months;
  const [toYear, toMonth] = [Math.floor(count / 12), (count % 12) + 1];
  return `${pad(toYear, 4)}-${pad(toMonth)}-${pad(Math.min(date, lastDate(toYear, toMonth)))}`;
}

export function formatDay(day: Day, pattern: string): string {
  const [year = '', month = '', date = ''] = day.split('-');
  const parts: Record<string, string> = { YYYY: year, MMMM: MONTHS[Number(month) - 1] ?? '', MM: month, DD: date, D: String(Number(date)) };
  return pattern.replace(/YYYY|MMMM|MM|DD?/g, (part) => parts[part] ?? part);
}

/** The month's days in weeks from Sunday to Saturday; nothing where a neighbouring month has the place. */
export function weeksOf(month: Month): (Day | null)[][] {
  const [year = 0, number = 1] = month.split('-').map(Number);
  const cells: (Day | null)[] = Array(new Date(`${month}-01`).getUTCDay()).fill(null);
  for (let date = 1; date <= lastDate(year, number); date++) cells.push(`${month}-${pad(date)}`);
  while (cells.length % 7) cells.push(null);
  return Array.from({ length: cells.length / 7 }, (_, week) => cells.slice(week * 7, week * 7 + 7));
}
