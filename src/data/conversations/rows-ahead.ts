import type { CommonPowerSyncDatabase, LockContext } from '@powersync/common';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { rowCodec } from '../row-codec';
import { type Conversation, type ConversationParticipant, conversationParticipants, conversations } from '../schema/conversations';
import { rowsOf } from '../search/search-index';

type Told = Conversation & { participants?: Partial<ConversationParticipant>[] };

export const hasRow = async (powerSync: Pick<CommonPowerSyncDatabase, 'getOptional'>, conversationId: string) =>
  (await powerSync.getOptional('SELECT id FROM conversations WHERE id = ?', [conversationId])) !== null;

/**
 * Keeps a conversation as the server has answered with it, until the sync stream says more: its next word takes the place of these rows, or
 * takes them away. Written past the views, they aren't uploaded.
 */
export const storeAhead = (powerSync: CommonPowerSyncDatabase, { participants = [], ...conversation }: Told) =>
  powerSync.writeTransaction(async (tx) => {
    if (await hasRow(tx, conversation.id)) return;
    await insert(tx, conversations, 'conversations', [conversation]);
    await insert(tx, conversationParticipants, 'conversation_participants', participants);
  });

async function insert<Row extends object>(tx: LockContext, table: SQLiteTable, name: string, rows: Row[]) {
  const codec = rowCodec(table);
  const texts = rows.map((row) => codec.text(codec.complete(row)));
  const parameters = [JSON.stringify(texts)];
  await tx.execute(
    `INSERT OR IGNORE INTO ${rowsOf(name)} (id, data) SELECT json_extract(value, '$.id'), json_remove(value, '$.id') FROM json_each(?)`,
    parameters,
  );
  await tx.execute(
    `INSERT OR IGNORE INTO ps_updated_rows (row_type, row_id) SELECT '${name}', json_extract(value, '$.id') FROM json_each(?)`,
    parameters,
  );
}
