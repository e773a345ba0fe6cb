import type { CommonPowerSyncDatabase, Transaction } from '@powersync/common';
import { rowCodec } from '../row-codec';
import { type Message, type MessageLink, type MessageMedia, messageLinks, messageMedia } from '../schema/messages';
import { newAttachments } from './attachment-ids';
import type { MediaItem } from './message-attachments';
import { type MessageRecord, normalizeDateFields, withoutDeletedText } from './message-copies';
import { messageRows } from './message-rows';
import { emptyQuotes, storeAll } from './message-upserts';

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
  // Each device finds the links of a text by itself, and gives them ids of its own.
  const unseen = attached.filter(({ id, updatedAt }) => known.get(id)?.updatedAt !== isoTime(updatedAt));
  const replaced = unseen.filter(({ id }) => known.has(id)).map(({ id }) => id);
  if (replaced.length)
    await tx.execute('DELETE FROM message_links WHERE message_id IN (SELECT value FROM json_each(?))', [JSON.stringify(replaced)]);
  await attach(tx, attached, unseen);
  return stored;
}

/**
 * Messages of which none is here yet. They are gathered and stored with one statement: the search index writes what it holds to the disk
 * after each.
 */
export class NewHistory {
  private readonly rows: unknown[][] = [];
  private readonly answers: Message[] = [];
  private readonly attached: HistoryRecord[] = [];
  readonly ids = new Set<string>();

  add(record: HistoryRecord) {
    const row = withoutDeletedText(messageRows.complete(normalizeDateFields(record)));
    this.ids.add(row.id);
    this.rows.push(messageRows.insertParameters(row));
    if (row.replyToMessageId) this.answers.push(row);
    if (!row.deletedAt && (record.media?.length || record.links?.length)) this.attached.push(record);
  }

  async store(tx: Transaction) {
    await tx.execute(messageRows.insertAllSql, [JSON.stringify(this.rows)]);
    await emptyQuotes(tx, this.answers);
    await attach(tx, this.attached, this.attached);
  }
}

async function attach(tx: Transaction, withMedia: HistoryRecord[], withLinks: HistoryRecord[]) {
  const placed = <Row>({ id, conversationId, createdAt }: HistoryRecord, items: Attached<Row>[] = []) =>
    items.map((item) => ({ createdAt: isoTime(createdAt), ...item, messageId: id, conversationId }));
  const items = withMedia.flatMap((message) => placed(message, message.media as Attached<MessageMedia>[]));
  await addMissing<MessageMedia>(tx, 'message_media', media, await withFreeIds(tx, items));
  await addMissing<MessageLink>(
    tx,
    'message_links',
    links,
    withLinks.flatMap((message) => placed(message, message.links)),
  );
}

async function withFreeIds(tx: Transaction, items: (Attached<MessageMedia> & { messageId: string })[]) {
  if (!items.length) return [];
  const found = await tx.getAll<Record<string, unknown>>(
    `SELECT * FROM message_media WHERE id IN (SELECT value FROM json_each(?)) OR message_id IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(items.map(({ id }) => id)), JSON.stringify([...new Set(items.map(({ messageId }) => messageId))])],
  );
  return newAttachments(items, found.map(media.decode));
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
