import type { CommonPowerSyncDatabase, Transaction } from '@powersync/common';
import { rowCodec } from '../row-codec';
import { type Message, type MessageLink, type MessageMedia, messageLinks, messageMedia } from '../schema/messages';
import type { MediaItem } from './message-attachments';
import type { MessageRecord } from './message-copies';
import { storeAll } from './message-upserts';

type Attached<Row> = Partial<Row> & { id: string };
/** A message with all that another of the person's devices keeps of it. */
export type HistoryRecord = MessageRecord & { media?: (MediaItem & { id: string })[]; links?: Attached<MessageLink>[] };
type Known = { id: string; updatedAt: string; statusUpdatedAt: string | null };

const media = rowCodec(messageMedia);
const links = rowCodec(messageLinks);

const isoTime = (moment: unknown) => (moment ? new Date(moment as string).toISOString() : '');

/** Takes over what another device has stored, all or none. What was changed or removed here since stays as it is. */
export const storeHistory = (powerSync: CommonPowerSyncDatabase, records: HistoryRecord[]) =>
  powerSync.writeTransaction((tx) => storeHistoryWithin(tx, records));

/** The same as a part of a transaction. */
export async function storeHistoryWithin(tx: Transaction, records: HistoryRecord[]): Promise<Message[]> {
  const found = await tx.getAll<Known>(
    `SELECT id, updated_at AS updatedAt, status_updated_at AS statusUpdatedAt FROM messages WHERE id IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(records.map(({ id }) => id))],
  );
  const known = new Map(found.map((row) => [row.id, row]));
  const isOutdated = ({ id, updatedAt }: HistoryRecord) => (known.get(id)?.updatedAt ?? '') > isoTime(updatedAt);
  const current = records.filter((record) => !isOutdated(record)).map((record) => withNewestStatus(record, known.get(record.id)));
  const stored = await storeAll(tx, current);
  const alive = new Map(stored.flatMap((row) => (row.deletedAt ? [] : [[row.id, row]])));
  const attached = current.filter(({ id }) => alive.has(id));
  const place = (message: MessageRecord) => ({ messageId: message.id, conversationId: message.conversationId });
  const placed = <Row>(message: HistoryRecord, items: Attached<Row>[] = []) =>
    items.map((item) => ({ createdAt: isoTime(message.createdAt), ...item, ...place(message) }));
  await addMissing<MessageMedia>(
    tx,
    'message_media',
    media,
    attached.flatMap((message) => placed(message, message.media as Attached<MessageMedia>[])),
  );
  // Each device finds the links of a text by itself, and gives them ids of its own.
  const unseen = attached.filter(({ id, updatedAt }) => known.get(id)?.updatedAt !== isoTime(updatedAt));
  const replaced = unseen.filter(({ id }) => known.has(id)).map(({ id }) => id);
  if (replaced.length)
    await tx.execute('DELETE FROM message_links WHERE message_id IN (SELECT value FROM json_each(?))', [JSON.stringify(replaced)]);
  await addMissing<MessageLink>(
    tx,
    'message_links',
    links,
    unseen.flatMap((message) => placed(message, message.links)),
  );
  return stored;
}

function withNewestStatus(record: HistoryRecord, known: Known | undefined): HistoryRecord {
  if ((known?.statusUpdatedAt ?? '') <= isoTime(record.statusUpdatedAt)) return record;
  return { ...record, status: undefined, statusUpdatedAt: undefined, readAt: undefined, deliveredAt: undefined };
}

async function addMissing<Row>(
  tx: Transaction,
  table: string,
  codec: { insertSql: string; complete(row: Partial<Row>): Row; insertParameters(row: Row): unknown[] },
  items: Attached<Row>[],
) {
  if (!items.length) return;
  const ids = JSON.stringify(items.map(({ id }) => id));
  const found = await tx.getAll<{ id: string }>(`SELECT id FROM ${table} WHERE id IN (SELECT value FROM json_each(?))`, [ids]);
  const known = new Set(found.map(({ id }) => id));
  const missing = new Map(items.filter(({ id }) => !known.has(id)).map((item) => [item.id, item]));
  if (missing.size)
    await tx.executeBatch(
      codec.insertSql,
      [...missing.values()].map((item) => codec.insertParameters(codec.complete(item as Partial<Row>))),
    );
}
