import type { CommonPowerSyncDatabase } from '@powersync/common';
import { clock } from '@/platform/basics/clock';
import { column, rowsOf } from '../search/search-index';

/** The messages that go at once: the person's other devices hear of them together. */
const PART = 20_000;

/** Whether a message isn't among those that are still being removed, which takes a while for a million. */
export const isShown = (conversationId: string, createdAt: string) =>
  `NOT EXISTS (SELECT 1 FROM cleared_chats WHERE cleared_chats.id = ${conversationId} AND until >= ${createdAt})`;

/** From here on what the conversation holds now is found no more. Gives whether that is anything. */
export const hideChat = (powerSync: CommonPowerSyncDatabase, conversationId: string): Promise<boolean> =>
  powerSync.writeTransaction(async (tx) => {
    // Nor does it say any more which messages are lost. Those that are still on their way will come.
    await tx.execute(
      `INSERT INTO deleted_messages (id, deleted_at) SELECT id, ? FROM missing_messages WHERE conversation_id = ? AND ask_at IS NULL
       AND kind IN ('direct', 'group') AND id NOT IN (SELECT id FROM deleted_messages)`,
      [clock.iso(), conversationId],
    );
    const newest = await tx.getOptional<{ id: string; until: string }>(
      'SELECT id, created_at AS until FROM messages WHERE conversation_id = ? ORDER BY created_at DESC LIMIT 1',
      [conversationId],
    );
    if (!newest) return false;
    await tx.execute('DELETE FROM cleared_chats WHERE id = ?', [conversationId]);
    await tx.execute(`INSERT INTO cleared_chats (id, until, last) SELECT ?, ?, max(rowid) FROM ${rowsOf('messages')}`, [
      conversationId,
      newest.until,
    ]);
    // Its last message tells whether a conversation has an earlier history elsewhere.
    await tx.execute('DELETE FROM deleted_messages WHERE id = ?', [newest.id]);
    await tx.execute('INSERT INTO deleted_messages (id, deleted_at) VALUES (?, ?)', [newest.id, clock.iso()]);
    return true;
  });

/** The conversations that still hold something hidden: the app has ended while they were cleared. */
export async function hiddenChats(powerSync: CommonPowerSyncDatabase): Promise<string[]> {
  return (await powerSync.getAll<{ id: string }>('SELECT id FROM cleared_chats')).map(({ id }) => id);
}

/** Hands over the ids of what is hidden in a conversation, part by part, to be removed. Two tabs may well do the same. */
export async function removeHidden(
  powerSync: CommonPowerSyncDatabase,
  conversationId: string,
  remove: (ids: string[]) => Promise<unknown>,
) {
  const find = async (which: string): Promise<string[]> => {
    const { ids } = await powerSync.get<{ ids: string }>(
      `SELECT json_group_array(id) AS ids FROM (SELECT m.id FROM cleared_chats mark
         CROSS JOIN ${rowsOf('messages')} m ON ${column('m', 'conversation_id')} = mark.id
         WHERE mark.id = ? AND m.rowid ${which} ORDER BY ${column('m', 'created_at')} LIMIT ${PART})`,
      [conversationId],
    );
    return JSON.parse(ids);
  };
  for (let ids = await find('< abs(mark.last)'); ids.length; ids = await find('< abs(mark.last)')) await remove(ids);
  // The row with the highest number goes last, and what is sought is settled before: a new message gets its number, and would go too.
  // Should the app end in between, the mark leads here again, and tells an old row from a new one by its age.
  const mark = await powerSync.getOptional<{ last: number }>('SELECT last FROM cleared_chats WHERE id = ?', [conversationId]);
  if (!mark) return;
  const ids = await find(`= abs(mark.last) AND (mark.last > 0 OR ${column('m', 'created_at')} <= mark.until)`);
  const goes = -Math.abs(mark.last);
  await powerSync.execute('UPDATE cleared_chats SET last = ? WHERE id = ? AND last = ?', [goes, conversationId, mark.last]);
  if (ids.length) await remove(ids);
  await powerSync.execute('DELETE FROM cleared_chats WHERE id = ? AND last = ?', [conversationId, goes]);
}

/** What another device of the person clears without having it. What has yet to be sent from here is known to nobody else. */
export async function sentUntil(powerSync: CommonPowerSyncDatabase, conversationId: string, moment: string): Promise<string[]> {
  const until = new Date(moment);
  if (Number.isNaN(until.getTime())) return [];
  const { ids } = await powerSync.get<{ ids: string }>(
    `SELECT json_group_array(id) AS ids FROM messages WHERE conversation_id = ? AND created_at <= ?
     AND status IS NOT 'sending' AND status IS NOT 'failed'`,
    [conversationId, until.toISOString()],
  );
  return JSON.parse(ids);
}
