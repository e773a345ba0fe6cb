import { badRequest } from './refusal';

/** Readers of what comes from outside. */
export type Input = Record<string, unknown>;

export const isRecord = (value: unknown): value is Input => typeof value === 'object' && value !== null && !Array.isArray(value);

export function requiredText(input: Input, name: string): string {
  const value = input[name];
  if (typeof value !== 'string' || !value) throw badRequest(`"${name}" is missing.`);
  return value;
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
