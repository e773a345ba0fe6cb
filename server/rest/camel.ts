import { isRecord } from './input';

const toCamel = (name: string) => name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());
const toSnake = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

const withKeys = (value: unknown, write: (name: string) => string): unknown => {
  if (Array.isArray(value)) return value.map((inner) => withKeys(inner, write));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [write(name), withKeys(inner, write)]));
};

/** Devices push snake_case names and are told camelCase ones. */
export const camelKeys = (value: unknown): unknown => withKeys(value, toCamel);
/** Answers to requests have snake_case names. */
export const snakeKeys = (value: unknown): unknown => withKeys(value, toSnake);
