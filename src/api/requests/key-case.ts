type Rename = (key: string) => string;

const toSnake: Rename = (key) => key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
// Lower-casing first makes an all-capital key equal its lower-case form.
const toCamel: Rename = (key) => key.toLowerCase().replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());

function renameKeys(value: unknown, rename: Rename): unknown {
  if (Array.isArray(value)) return value.map((item) => renameKeys(item, rename));
  if (value === null || typeof value !== 'object' || value instanceof Date) return value;
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [rename(key), renameKeys(inner, rename)]));
}

/** Copies with every key renamed, at every depth. The server speaks snake_case, the client camelCase. */
export const camelToSnakeCase = <Result = unknown>(value: unknown) => renameKeys(value, toSnake) as Result;
export const snakeToCamelCase = <Result = unknown>(value: unknown) => renameKeys(value, toCamel) as Result;
export const convertRequestToSnakeCase = camelToSnakeCase;
export const convertResponseToCamelCase = snakeToCamelCase;
