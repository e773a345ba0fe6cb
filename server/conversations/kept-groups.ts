import type { Row, Store } from '../store/store';
import { placeSeenBy } from './place';

const TABLES = { conversations: 'id', conversation_participants: 'conversation_id', message_reactions: 'conversation_id' };

/** Whoever leaves a group can go on reading what they have. The group stays for them as it was, and they see nothing newer of it. */
export function keepGroup(store: Store, conversationId: string, userId: string) {
  for (const [table, column] of Object.entries(TABLES))
    for (const row of store.all<Row & { id: string }>(`SELECT * FROM ${table} WHERE ${column} = ?`, conversationId)) {
      const seen = table === 'conversation_participants' ? placeSeenBy(userId, row) : row;
      store.insert('kept_rows', {
        user_id: userId,
        table_name: table,
        row_id: row.id,
        conversation_id: conversationId,
        data: JSON.stringify(seen),
      });
    }
}

/** They are back, or want to see it no longer. */
export const dropGroup = (store: Store, conversationId: string, userId: string) =>
  store.run('DELETE FROM kept_rows WHERE user_id = ? AND conversation_id = ?', userId, conversationId);
