import type { CommonPowerSyncDatabase, Transaction } from '@powersync/common';
import type { Queries } from '../database';
import type { Message } from '../schema/messages';
import { column } from '../search/search-index';
import { isSameMessage, logForeignId, type MessageRecord, mergeCopy, normalizeDateFields, withoutDeletedText } from './message-copies';
import { changeMessages, messageRows, within } from './message-rows';

/** messages in a batch: few enough for a screen to draw between two, and so many that the trips to the database don't count */
const SLICE = 200;

/** What is left of a quote when its message is taken back: the answer's own words stay. */
export const EMPTY_QUOTE = { replyPreview: null, replyMedia: [], replyMediaIndex: null };
const IS_TAKEN_BACK = `id IN (SELECT value FROM json_each(?)) AND EXISTS (
    SELECT 1 FROM messages o WHERE o.id = ${column('m', 'reply_to_message_id')} AND o.deleted_at IS NOT NULL AND o.is_deleted_for_all
  )`;

/** An answer may be older than the deletion of what it quotes, and be stored after it. Gives the rows as they are then. */
export async function emptyQuotes(tx: Transaction, rows: Message[]): Promise<Message[]> {
  const answers = rows.filter(({ replyToMessageId, replyPreview, replyMedia }) => replyToMessageId && (replyPreview || replyMedia?.length));
  if (!answers.length) return rows;
  const emptied = await changeMessages(tx, EMPTY_QUOTE, IS_TAKEN_BACK, [JSON.stringify(answers.map(({ id }) => id))]);
  const ids = new Set(emptied.map(({ id }) => id));
  return rows.map((row) => (ids.has(row.id) ? { ...row, ...EMPTY_QUOTE } : row));
}

async function storeSlice(tx: Transaction, records: MessageRecord[], times: Partial<Message>): Promise<Message[]> {
  const ids = [JSON.stringify(records.map(({ id }) => id))];
  const found = await tx.getAll<Record<string, unknown>>('SELECT * FROM messages WHERE id IN (SELECT value FROM json_each(?))', ids);
  const removed = await tx.getAll<{ id: string }>('SELECT id FROM deleted_messages WHERE id IN (SELECT value FROM json_each(?))', ids);
  const gone = new Set(removed.map(({ id }) => id));
  const stored = new Map(found.map((row) => [row.id as string, messageRows.decode(row)]));
  const written = new Map<string, Message>();
  const deleted: string[] = [];
  const result: Message[] = [];
  for (const record of records) {
    if (gone.has(record.id)) continue;
    const known = written.get(record.id) ?? stored.get(record.id);
    if (known && !isSameMessage(known, record)) {
      logForeignId(record.id);
      continue;
    }
    const copy = { ...times, ...normalizeDateFields(record) };
    const row = withoutDeletedText(known ? mergeCopy(known, copy) : messageRows.complete(copy));
    if (row.deletedAt && !known?.deletedAt) deleted.push(row.id);
    written.set(row.id, row);
    result.push(row);
  }
  const rows = [...written.values()];
  const [updated, inserted] = [rows.filter(({ id }) => stored.has(id)), rows.filter(({ id }) => !stored.has(id))];
  if (inserted.length) await tx.execute(messageRows.insertAllSql, messageRows.insertAllParameters(inserted));
  if (updated.length) await tx.executeBatch(messageRows.replaceSql, updated.map(messageRows.replaceParameters));
  for (const table of deleted.length ? ['message_media', 'message_links'] : [])
    await tx.execute(`DELETE FROM ${table} WHERE message_id IN (SELECT value FROM json_each(?))`, [JSON.stringify(deleted)]);
  return emptyQuotes(tx, result);
}

/**
 * Inserts the messages that are new and lays the others over the stored ones, all or none. `times` stand in for those that a record
 * lacks. Gives the stored rows in the order of the records, without those that were removed
 * from this device and those that reuse the id of somebody else's message.
 */
export const storeMessages = (powerSync: CommonPowerSyncDatabase, records: MessageRecord[], times?: Partial<Message>) =>
  powerSync.writeTransaction((tx) => storeAll(tx, records, times));

/** The same as a part of the transaction that the queries belong to. */
export const storeMessagesWithin = (queries: Queries, records: MessageRecord[]) => within(queries, (tx) => storeAll(tx, records));

export async function storeAll(tx: Transaction, records: MessageRecord[], times: Partial<Message> = {}) {
  const result: Message[] = [];
  for (let start = 0; start < records.length; start += SLICE)
    result.push(...(await storeSlice(tx, records.slice(start, start + SLICE), times)));
  return result;
}
