import { badRequest } from './refusal';

/** Readers of what comes from outside. */
export type Input = Record<string, unknown>;

export const isRecord = (value: unknown): value is Input => typeof value === 'object' && value !== null && !Array.isArray(value);

export function requiredText(input: Input, name: string): string {
  const value = input[name];
  if (typeof value !== 'string' || !value) throw badRequest(`"${name}" is missing.`);
  return value;
}

/** What clients and their lists can take for an id, whoever made it. */
export const isId = (value: unknown): value is string => typeof value === 'string' && /^[\w:-]{1,128}$/.test(value);

/** A date as clients write it. In a longer text there would be more than a date. */
export const momentOr = (value: unknown, otherwise: string) =>
  typeof value === 'string' && value.length <= 40 && !Number.isNaN(Date.parse(value)) ? value : otherwise;

/** Long enough for a family of four with skin tones. */
export const isEmoji = (value: unknown): value is string => typeof value === 'string' && value !== '' && value.length <= 50;

export function requiredId(input: Input, name: string): string {
  const value = requiredText(input, name);
  if (!isId(value)) throw badRequest(`"${name}" is no valid id.`);
  return value;
}

export const optionalId = (input: Input, name: string) => (optionalText(input, name) ? requiredId(input, name) : undefined);

/** The entry under a name that a client chose: "constructor" and its like are none. */
export const entryOf = <Value>(entries: Record<string, Value>, name: string): Value | undefined =>
  Object.hasOwn(entries, name) ? entries[name] : undefined;

const letters = new Intl.Segmenter();
const PILE = /(\p{M}{8})\p{M}+/gu;

/** What people call things, cut between two letters. Thousands of marks on one letter take every reader's device seconds to draw. */
export function shortText(text: string, longest: number): string {
  const drawable = text.slice(0, longest * 20).replace(PILE, '$1');
  if (drawable.length <= longest) return drawable.toWellFormed();
  const last = [...letters.segment(drawable)].findLast(({ index }) => index <= longest);
  return drawable.slice(0, last?.index).toWellFormed();
}

export const optionalText = (input: Input, name: string): string | null => {
  const value = input[name];
  return typeof value === 'string' && value ? value : null;
};

export const textList = (value: unknown): string[] => (Array.isArray(value) ? value.filter((item) => typeof item === 'string') : []);

/** A page size or an offset out of a query or a body. */
export function wholeNumber(value: unknown, fallback: number, most = Number.MAX_SAFE_INTEGER): number {
  const number = typeof value === 'number' ? value : Number.parseInt(String(value ?? ''), 10);
  return Number.isSafeInteger(number) && number >= 0 ? Math.min(number, most) : fallback;
}
