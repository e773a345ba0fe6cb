import type { CommonPowerSyncDatabase } from '@powersync/common';
import { clock } from '@/platform/basics/clock';
import { isShown } from '../messages/cleared-chats';
import type { WatchableQuery } from '../watched-query';
import { changedChats } from './changed-chats';

const FROM_OTHERS = 'm.sender_id <> p.user_id AND m.deleted_at IS NULL';
const READ_UNTIL = "coalesce(p.last_read_at, p.joined_at, '')";

/**
 * The one rule for what is unread, of badges and of the marker in the conversation. Messages are dated in the order in which the server
 * got them, and what somebody has read is told by the date of a message: no device's clock has a say in it.
 */
const UNREAD = `FROM messages m WHERE m.conversation_id = p.conversation_id AND m.created_at > ${READ_UNTIL} AND ${FROM_OTHERS}
  AND ${isShown('p.conversation_id', 'm.created_at')}`;
/** Older ones that could only be opened after the person had read on. */
const OPENED_LATE = `FROM passed_over o CROSS JOIN messages m ON m.id = o.id
  WHERE o.conversation_id = p.conversation_id AND m.created_at <= ${READ_UNTIL} AND ${FROM_OTHERS}`;

/**
 * Those that have arrived and can't be opened yet: their writers may be away for days. Whoever has looked at the conversation since knows that
 * nothing is to be read there for now.
 */
const AWAITED = `FROM missing_messages m WHERE m.conversation_id = p.conversation_id AND m.kind IN ('direct', 'group')
  AND m.ask_at IS NOT NULL AND m.sender_id <> p.user_id AND m.created_at > ${READ_UNTIL} AND ${isShown('p.conversation_id', 'm.created_at')}
  AND NOT EXISTS (SELECT 1 FROM messages WHERE id = m.id UNION ALL SELECT 1 FROM deleted_messages WHERE id = m.id
    UNION ALL SELECT 1 FROM passed_over WHERE id = m.id)`;

const COUNTS = `SELECT p.conversation_id AS id,
  (SELECT count(*) ${UNREAD}) + (SELECT count(*) ${OPENED_LATE}) + (SELECT count(*) ${AWAITED}) AS count
  FROM conversation_participants p WHERE p.user_id = ?`;

export type UnreadCount = { id: string; count: number };

/** How many messages are unread in each conversation; those with none are left out. */
export function unreadCounts(powerSync: CommonPowerSyncDatabase, userId: string): WatchableQuery<UnreadCount[]> {
  const inTurn = changedChats(powerSync);
  const counts = new Map<string, number>();
  async function read(given?: string) {
    const rows = await (given
      ? powerSync.getAll<UnreadCount>(`${COUNTS} AND p.conversation_id IN (SELECT value FROM json_each(?))`, [userId, given])
      : powerSync.getAll<UnreadCount>(COUNTS, [userId]));
    const found = new Map(rows.map(({ id, count }) => [id, count]));
    const ids: Iterable<string> = given ? JSON.parse(given) : new Set([...counts.keys(), ...found.keys()]);
    for (const id of ids) {
      const count = found.get(id);
      if (count) counts.set(id, count);
      else counts.delete(id);
    }
    return [...counts].map(([id, count]) => ({ id, count }));
  }
  return { toSQL: () => ({ sql: COUNTS, params: [userId] }), execute: () => inTurn(read) };
}

type Unread = { id: string; createdAt: string };
const OF_PERSON = 'FROM conversation_participants p WHERE p.conversation_id = ? AND p.user_id = ?';
const find = (which: string, order: '' | 'DESC') =>
  `(SELECT json_object('id', m.id, 'createdAt', m.created_at) ${which} ORDER BY m.created_at ${order}, m.id ${order} LIMIT 1)`;
const RANGE = `SELECT coalesce(${find(OPENED_LATE, '')}, ${find(UNREAD, '')}) AS first,
  coalesce(${find(UNREAD, 'DESC')}, ${find(OPENED_LATE, 'DESC')}) AS last ${OF_PERSON}`;

/** From where to where the person hasn't read a conversation yet. */
export async function findUnread(powerSync: CommonPowerSyncDatabase, userId: string, conversationId: string) {
  const found = await powerSync.getOptional<Record<'first' | 'last', string | null>>(RANGE, [conversationId, userId]);
  if (!found?.first || !found.last) return undefined;
  return { firstId: (JSON.parse(found.first) as Unread).id, last: JSON.parse(found.last) as Unread };
}

/** The person has read everything up to the date of a message, but for what can't be opened yet. What they had read before stays read. */
export const setReadUntil = (powerSync: CommonPowerSyncDatabase, userId: string, conversationId: string, createdAt: string) =>
  powerSync.writeTransaction(async (tx) => {
    await tx.execute(
      `UPDATE conversation_participants SET last_read_at = ?, updated_at = ?
       WHERE conversation_id = ? AND user_id = ? AND coalesce(last_read_at, '') < ?`,
      [createdAt, clock.iso(), conversationId, userId, createdAt],
    );
    await tx.execute('DELETE FROM passed_over WHERE conversation_id = ?', [conversationId]);
    await tx.execute(
      `INSERT INTO passed_over (id, conversation_id) SELECT id, conversation_id FROM missing_messages m
       WHERE conversation_id = ? AND kind <> 'key' AND NOT EXISTS (SELECT 1 FROM messages WHERE id = m.id)`,
      [conversationId],
    );
  });
