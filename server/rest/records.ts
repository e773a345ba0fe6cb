import type { Row, Value } from '../store/store';
import type { Input } from './input';

const FLAGS = /^(is|can|allow|hide|require|restrict|display)_|^(message_sync_enabled|permission_value)$/;

/** A row as REST answers show it, with flags as true and false. */
export const asRecord = (row: Row): Record<string, Value | boolean> =>
  Object.fromEntries(Object.entries(row).map(([name, value]) => [name, FLAGS.test(name) && value !== null ? value === 1 : value]));

/** The columns out of a request that its sender may write, in stored form. Everything else in it is left alone. */
export function writable(body: Input, columns: readonly string[]): Row {
  const changes: Row = {};
  for (const column of columns) {
    const value = body[column];
    if (typeof value === 'boolean') changes[column] = value ? 1 : 0;
    else if (value === null || typeof value === 'string' || (typeof value === 'number' && Number.isFinite(value))) changes[column] = value;
  }
  return changes;
}
