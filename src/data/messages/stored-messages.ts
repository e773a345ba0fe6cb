import { eq, type SQL, sql } from 'drizzle-orm';
import { clock } from '@/platform/basics/clock';
import type { Queries } from '../database';
import { oneOf } from '../one-of';
import { logged, readOr } from '../read-or';
import { deletedMessages, type Message, type MessageMedia, messageLinks, messageMedia } from '../schema/messages';
import { findMessages, type MessageHit, prepareMessageSearch } from '../search/message-search';
import { column, rowsOf } from '../search/search-index';
import { takeTurns } from '../take-turns';
import type { Moment } from '../time-text';
import { attachMedia, type MediaItem } from './message-attachments';
import { EMPTIED, editedMessage, type MessagePatch, type MessageRecord, normalizeDateFields } from './message-copies';
import { MessageQueries } from './message-queries';
import { changeMessages, messageRows, within } from './message-rows';
import { EMPTY_QUOTE, emptyQuotes, storeMessagesWithin } from './message-upserts';
import { takenBackBy } from './taken-back';
import { removeFilesOf } from './unneeded-files';

/** What a caller writes in the same transaction. */
type Along<Changed> = (tx: Queries, changed: Changed) => Promise<unknown>;
type MessageRef = Record<'messageId' | 'conversationId', string>;
export type Pin = Pick<Message, 'isPinned' | 'pinnedAt' | 'pinnedBy'>;
export type Edit = {
  content: string;
  isEdited: boolean;
  editedAt?: Moment | null;
  updatedAt?: Moment | null;
  hands?: string[];
  readers?: string[];
};

// There may be a million of both: past their views they go in a third of the time.
const [rows, deletedRows] = ['messages', 'deleted_messages'].map((name) => sql.raw(rowsOf(name))) as [SQL, SQL];

export const rememberDeleted = (ids: SQL) =>
  sql`INSERT INTO ${deletedRows}(id, data) SELECT DISTINCT id, json_object('deleted_at', ${clock.iso()}) FROM (${ids})
    WHERE id NOT IN (SELECT id FROM ${deletedRows})`;

/**
 * The stored messages of all conversations and what hangs off them. One class in four files, each of which extends the next: here the writes,
 * then `MessageQueries`, `MessageResponses` and `MessageAttachments`.
 */
export class StoredMessages extends MessageQueries {
  createMessage(message: MessageRecord): Promise<Message> {
    return logged('Failed to create message:', async () => {
      const now = clock.iso();
      const row = messageRows.complete({ createdAt: now, updatedAt: now, ...normalizeDateFields(message) });
      const [stored = row] = await this.powerSync.writeTransaction(async (tx) => {
        await tx.execute(messageRows.insertSql, messageRows.insertParameters(row));
        return emptyQuotes(tx, [row]);
      });
      return stored;
    });
  }

  /** As a part of a transaction: the messages with their media. Gives the stored rows. */
  async storeWithin(tx: Queries, records: (MessageRecord & { media?: MediaItem[] })[]): Promise<(Message & { media: MessageMedia[] })[]> {
    const rows = records.length ? await storeMessagesWithin(tx, records) : [];
    const attached = new Map<string, MessageMedia[]>();
    for (const { id, conversationId, media } of records)
      if (media?.length) attached.set(id, await attachMedia(tx, id, conversationId, media));
    return rows.map((row) => ({ ...row, media: attached.get(row.id) ?? [] }));
  }

  /** Runs what writes "within" a transaction in one of its own. */
  inTransaction(write: (tx: Queries) => Promise<unknown>) {
    return this.db.transaction(write);
  }

  updateMessage(id: string, patch: MessagePatch): Promise<Message | undefined> {
    return readOr(undefined, 'Failed to update message:', () => change(this.db, id, normalizeDateFields(patch)));
  }

  /** Adds to what messages carry along: the only identities that may have them, or after how many seconds they delete themselves. */
  async noteInMetadata(ids: string[], added: { readers: string[] } | { vanishesAfter: number }) {
    await this.powerSync.execute(
      `UPDATE ${rowsOf('messages')} SET data = json_set(data, '$.metadata', '' ||
         json_patch(coalesce(data ->> '$.metadata', '{}'), json(?))) WHERE id IN (SELECT value FROM json_each(?))`,
      [JSON.stringify(added), JSON.stringify(ids)],
    );
  }

  /** Writes down when messages were delivered. The first moment stays: a duplicate of the receipt changes nothing. */
  async noteDelivered(receipts: (MessageRef & { deliveredAt: string })[]) {
    await this.powerSync.executeBatch(
      `${messageRows.changeSql} AND ${column('m', 'conversation_id')} = ? AND ${column('m', 'delivered_at')} IS NULL`,
      receipts.map(({ deliveredAt, messageId, conversationId }) => [
        ...messageRows.changeParameters({ id: messageId, deliveredAt }),
        conversationId,
      ]),
    );
  }

  /** The person edited a message of their own. What belongs to it fails, or happens, along with it. */
  editMessage(id: string, content: string, along?: Along<Message>) {
    const edit = (stored: Message) => {
      if (stored.deletedAt) return {};
      // Others take the latest edit for the last one, and the clock may have been set back since the one before.
      const at = Math.max(clock.now(), (stored.editHistory?.at(-1)?.editedAt ?? 0) + 1);
      return { ...editedMessage(stored, content, at), isEdited: true, updatedAt: new Date(at).toISOString() };
    };
    return this.change(id, edit, along);
  }

  /**
   * As a part of a transaction: a channel reports an edit. The previews of the former text go with it. A message that was deleted meanwhile
   * stays without text.
   */
  async updateAfterEditWithin(tx: Queries, id: string, edit: Edit): Promise<Message | undefined> {
    await tx.delete(messageLinks).where(eq(messageLinks.messageId, id));
    return changeWithin(tx, id, (stored) => reportedEdit(stored, edit));
  }

  pinMessage(id: string, pinnedBy: string, along?: Along<void>) {
    const now = clock.iso();
    return this.setPin(id, { isPinned: true, pinnedAt: now, pinnedBy, updatedAt: now }, along);
  }

  unpinMessage(id: string, along?: Along<void>) {
    return this.setPin(id, { isPinned: false, pinnedAt: null, pinnedBy: null, updatedAt: clock.iso() }, along);
  }

  updateMessageAfterPin(id: string, { isPinned, pinnedAt, pinnedBy }: Pin) {
    return this.updateMessage(id, { isPinned, pinnedAt, pinnedBy, updatedAt: clock.iso() });
  }

  /** Gives all rows that it has changed: besides the messages the answers that quoted them. */
  async softDeleteMessages(ids: string[], isDeletedForAll = false, along?: Along<Message[]>): Promise<Message[]> {
    return ids.length ? this.softDelete(ids, isDeletedForAll, along) : [];
  }

  /** One transaction: an app that dies halfway must not leave a message that only lost its pictures. */
  protected async softDelete(ids: string[], isDeletedForAll: boolean, along?: Along<Message[]>): Promise<Message[]> {
    let media: MessageMedia[] = [];
    const changed = await this.db.transaction(async (tx) => {
      media = await tx.delete(messageMedia).where(oneOf(messageMedia.messageId, ids)).returning();
      await tx.delete(messageLinks).where(oneOf(messageLinks.messageId, ids));
      const change = (changes: Partial<Message>, column: string) =>
        within(tx, (context) => changeMessages(context, changes, `${column} IN (SELECT value FROM json_each(?))`, [JSON.stringify(ids)]));
      const gone = { deletedAt: clock.iso(), isDeletedForAll, ...EMPTIED };
      const deleted = await change(gone, 'id');
      await along?.(tx, deleted);
      if (!isDeletedForAll) return deleted;
      const quotes = await change(EMPTY_QUOTE, column('m', 'reply_to_message_id'));
      return [...deleted, ...quotes];
    });
    void removeFilesOf(this.powerSync, media);
    return changed;
  }

  hardDeleteMessage(id: string) {
    return this.hardDeleteMessages([id]);
  }

  /** Removes the messages with all that is in them. A copy that arrives later is not stored again. */
  async hardDeleteMessages(messageIds: string[]) {
    const media: MessageMedia[] = [];
    const inTurn = takeTurns();
    try {
      for (let done = 0; done < messageIds.length; )
        await this.db.transaction((tx) =>
          inTurn(async (count) => {
            const slice = messageIds.slice(done, done + count);
            const ids = sql`SELECT value AS id FROM json_each(${JSON.stringify(slice)})`;
            await tx.run(rememberDeleted(ids));
            await tx.run(
              takenBackBy(
                sql`SELECT id, data ->> '$.sender_id' AS sender_id FROM ${rows} WHERE id IN (${ids}) AND data ->> '$.is_deleted_for_all'`,
              ),
            );
            media.push(...(await tx.delete(messageMedia).where(oneOf(messageMedia.messageId, slice)).returning()));
            await tx.delete(messageLinks).where(oneOf(messageLinks.messageId, slice));
            await tx.run(sql`DELETE FROM ${rows} WHERE ${oneOf(sql.raw('id'), slice)}`);
            done += count;
          }),
        );
    } finally {
      if (media.length) void removeFilesOf(this.powerSync, media);
    }
  }

  async rememberTakenBack(ids: string[], senderId: string) {
    await this.db.run(takenBackBy(sql`SELECT value AS id, ${senderId} AS sender_id FROM json_each(${JSON.stringify(ids)})`));
  }

  /** Which of the ids belong to messages that the person removed from this device. */
  async getDeletedIds(ids: string[]): Promise<Set<string>> {
    const rows = await this.db.select().from(deletedMessages).where(oneOf(deletedMessages.id, ids));
    return new Set(rows.map(({ id }) => id));
  }

  /** When the person removed a message from this device, or it deleted itself. */
  async whenRemoved(id: string): Promise<string | undefined> {
    const [row] = await this.db.select().from(deletedMessages).where(eq(deletedMessages.id, id));
    return row?.deletedAt;
  }

  /** The index while it is being made, as it is on a new device: a question waits for it. */
  private index: Promise<void> | undefined;

  setupSearch() {
    this.index = logged('Failed to set up search schema and triggers:', () => prepareMessageSearch(this.powerSync));
    return this.index;
  }

  searchMessages(query: string, conversationId?: string, limit = 20): Promise<MessageHit[]> {
    return readOr([], 'Failed to search messages:', async () => {
      await this.index;
      return findMessages(this.powerSync, query, conversationId, limit);
    });
  }

  private setPin(id: string, pin: Pin & Pick<Message, 'updatedAt'>, along?: Along<void>): Promise<void> {
    return this.db.transaction(async (tx) => {
      await change(tx, id, pin);
      await along?.(tx);
    });
  }

  /** Reads and writes in one transaction: two quick edits would race, and one would be lost. */
  protected change(id: string, patch: (stored: Message) => Partial<Message>, along?: Along<Message>): Promise<Message | undefined> {
    const change = async (tx: Queries) => {
      const row = await changeWithin(tx, id, patch);
      if (row) await along?.(tx, row);
      return row;
    };
    return readOr(undefined, 'Failed to update message:', () => this.db.transaction(change));
  }
}

const change = async (db: Queries, id: string, changes: Partial<Message>): Promise<Message | undefined> =>
  (await within(db, (tx) => changeMessages(tx, changes, 'id = ?', [id])))[0];

async function changeWithin(tx: Queries, id: string, patch: (stored: Message) => Partial<Message>): Promise<Message | undefined> {
  const stored = await within(tx, (context) => context.getOptional<Record<string, unknown>>('SELECT * FROM messages WHERE id = ?', [id]));
  const message = stored ? messageRows.decode(stored) : undefined;
  const changes = message && patch(message);
  return changes && Object.keys(changes).length ? change(tx, id, changes) : message;
}

function reportedEdit(stored: Message, { content, isEdited, editedAt, updatedAt, hands, readers }: Edit): Partial<Message> {
  const at = editedAt ? new Date(editedAt).getTime() : clock.now();
  // The person may have corrected it here at that very moment.
  if (stored.deletedAt || at <= (stored.editHistory?.at(-1)?.editedAt ?? 0)) return {};
  const metadata = { ...stored.metadata, hands, ...(readers && { readers }) };
  // It may have been made before what has changed here since, such as a pin: no copy without it counts as newer.
  const before = Math.max(...[stored.updatedAt, stored.statusUpdatedAt].map((time) => Date.parse(time ?? '') || 0));
  const changedAt = Math.max(new Date(updatedAt ?? clock.now()).getTime(), Math.min(before, clock.now()) + 1);
  return { ...editedMessage(stored, content, at), metadata, isEdited, updatedAt: new Date(changedAt).toISOString() };
}
