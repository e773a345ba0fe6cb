import type { CommonPowerSyncDatabase } from '@powersync/common';
import { column, rowsOf } from '../search/search-index';

const byConversation = (row: string) => column(row, 'conversation_id');

/** What lists show of a conversation, and by what its rows name that. A changed contact may be in many: it stands for itself. */
const SOURCES: Record<string, (row: string) => string> = {
  conversations: (row) => `${row}.id`,
  cleared_chats: (row) => `${row}.id`,
  contacts: (row) => column(row, 'contact_user_id'),
  conversation_participants: byConversation,
  messages: byConversation,
  message_read_receipts: byConversation,
  message_media: byConversation,
  passed_over: byConversation,
  missing_messages: byConversation,
};

/**
 * From here on the database notes what changes. What has changed last of all isn't noted again, so that a million messages of one chat cost
 * next to nothing. The table isn't one of the sync client's: an older Mivra would drop that, and could store no message any more.
 */
export async function noteChanges(powerSync: CommonPowerSyncDatabase, names: string, areKept: string) {
  const triggers = Object.entries(SOURCES).flatMap(([table, idOf]) =>
    ['INSERT', 'UPDATE', 'DELETE'].map((event) => {
      const id = idOf(event === 'DELETE' ? 'old' : 'new');
      return `CREATE TRIGGER ${names}${table}_${event} AFTER ${event} ON ${rowsOf(table)}
        WHEN (SELECT id FROM changed_chats ORDER BY number DESC LIMIT 1) IS NOT ${id}
        BEGIN DELETE FROM changed_chats WHERE id = ${id}; INSERT INTO changed_chats (id) VALUES (${id}); END`;
    }),
  );
  await powerSync.writeTransaction(async (tx) => {
    // Another tab was faster.
    if ((await tx.get<{ are: number }>(`SELECT ${areKept} AS are`)).are) return;
    const old = await tx.getAll<{ name: string }>(`SELECT name FROM sqlite_master WHERE type = 'trigger' AND sql LIKE '%changed_chats%'`);
    for (const { name } of old) await tx.execute(`DROP TRIGGER ${name}`);
    await tx.execute('DROP TABLE IF EXISTS changed_chats');
    await tx.execute('CREATE TABLE changed_chats (number INTEGER PRIMARY KEY, id TEXT UNIQUE)');
    await tx.execute("INSERT INTO changed_chats (id) VALUES ('')");
    for (const sql of triggers) await tx.execute(sql);
  });
}
