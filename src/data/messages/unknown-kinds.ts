import type { CommonPowerSyncDatabase } from '@powersync/common';
import type { Message } from '../schema/messages';
import { column, rowsOf } from '../search/search-index';
import { type HistoryRecord, storeHistoryWithin } from './history';
import { messageRows } from './message-rows';

/** messages that are looked at in one go, while others wait for the database */
const PART = 5000;

/** Reads anew what was stored of unknown kinds. What isn't unknown any more is stored as if it had just come. Gives those rows. */
export async function readUnknownKinds(powerSync: CommonPowerSyncDatabase, read: (row: Message) => HistoryRecord | undefined) {
  const rows = rowsOf('messages');
  const { end } = await powerSync.get<{ end: number | null }>(`SELECT max(rowid) AS end FROM ${rows}`);
  const stored: Message[] = [];
  for (let from = 0; from < (end ?? 0); from += PART) {
    const found = await powerSync.getAll<{ id: string }>(
      `SELECT m.id FROM ${rows} m WHERE m.rowid > ? AND m.rowid <= ? AND ${column('m', 'type')} = 'unknown' AND ${column('m', 'deleted_at')} IS NULL`,
      [from, from + PART],
    );
    if (!found.length) continue;
    await powerSync.writeTransaction(async (tx) => {
      const ids = JSON.stringify(found.map(({ id }) => id));
      const unknown = await tx.getAll<Record<string, unknown>>('SELECT * FROM messages WHERE id IN (SELECT value FROM json_each(?))', [
        ids,
      ]);
      const records = unknown.flatMap((row) => read(messageRows.decode(row)) ?? []).filter(({ type }) => type !== 'unknown');
      stored.push(...(await storeHistoryWithin(tx, records)));
    });
  }
  return stored;
}
