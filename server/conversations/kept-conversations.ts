import type { Row, Store } from '../store/store';
import { participantSeenBy } from './participant-seen-by';

const IN_CONVERSATION = 'conversation_id = ?1';
/** What is kept of each table. Who has read a message matters to its sender alone. */
const KEPT = {
  conversations: 'id = ?1',
  conversation_participants: IN_CONVERSATION,
  conversation_roles: IN_CONVERSATION,
  message_reactions: IN_CONVERSATION,
  message_read_receipts: `${IN_CONVERSATION} AND message_id IN (SELECT message_id FROM conversation_log WHERE ${IN_CONVERSATION} AND sender_id = ?2)`,
};

/** Whoever leaves a conversation can go on reading what they have. It stays for them as it was, and they see nothing newer of it. */
export function keepConversation(
  store: Store,
  conversationId: string,
  userId: string,
  tables = Object.keys(KEPT) as (keyof typeof KEPT)[],
) {
  for (const table of tables) {
    const which = KEPT[table];
    store.run('DELETE FROM kept_rows WHERE user_id = ? AND conversation_id = ? AND table_name = ?', userId, conversationId, table);
    const values = which.includes('?2') ? [conversationId, userId] : [conversationId];
    for (const row of store.all<Row & { id: string }>(`SELECT * FROM ${table} WHERE ${which}`, ...values)) {
      const seen = table === 'conversation_participants' ? participantSeenBy(store, userId, row) : row;
      store.insert('kept_rows', {
        user_id: userId,
        table_name: table,
        row_id: row.id,
        conversation_id: conversationId,
        data: JSON.stringify(seen),
      });
    }
  }
}

/** Whoever is asked back sees what the group is called by now and who is in it, and whether they have answered. */
export const keepInvitation = (store: Store, conversationId: string, userId: string) =>
  keepConversation(store, conversationId, userId, ['conversations', 'conversation_participants']);

/** How far they have read in it is theirs to say. */
export const readKept = (store: Store, userId: string, participantId: string, until: string) =>
  store.run(
    `INSERT OR REPLACE INTO kept_rows (user_id, table_name, row_id, conversation_id, data)
     SELECT user_id, table_name, row_id, conversation_id, json_set(data, '$.last_read_at', ?1) FROM kept_rows
     WHERE user_id = ?2 AND table_name = 'conversation_participants' AND row_id = ?3 AND coalesce(data ->> 'last_read_at', '') < ?1`,
    until,
    userId,
    participantId,
  );

/** What they have read while they were out stays read when they are back. */
export const takeOverRead = (store: Store, conversationId: string, userId: string) =>
  store.run(
    `UPDATE conversation_participants AS place SET last_read_at = kept.data ->> 'last_read_at' FROM kept_rows AS kept
     WHERE kept.user_id = ?1 AND kept.table_name = 'conversation_participants' AND kept.row_id = place.id
     AND place.conversation_id = ?2 AND place.user_id = ?1 AND kept.data ->> 'last_read_at' > coalesce(place.last_read_at, '')`,
    userId,
    conversationId,
  );

export const isInvited = (store: Store, participantId: string, userId: string) =>
  store.get(
    `SELECT 1 FROM kept_rows WHERE user_id = ? AND table_name = 'conversation_participants' AND row_id = ? AND data ->> 'status' = 'pending'`,
    userId,
    participantId,
  ) !== undefined;

/** They are back, or want to see it no longer. */
export const dropConversation = (store: Store, conversationId: string, userId: string) =>
  store.run('DELETE FROM kept_rows WHERE user_id = ? AND conversation_id = ?', userId, conversationId);
