import type { CommonPowerSyncDatabase } from '@powersync/common';
import { clock } from '@/platform/clock';
import type { WatchableQuery } from './watched-query';

/**
 * The one rule for what is unread, of badges and of the marker in the conversation. Messages are dated in the order in which the server
 * got them, and what somebody has read is told by the date of a message: no device's clock has a say in it.
 */
const UNREAD = `FROM messages m WHERE m.conversation_id = p.conversation_id AND m.created_at > coalesce(p.last_read_at, p.joined_at, '')
  AND m.sender_id <> p.user_id AND m.deleted_at IS NULL`;

const COUNTS = `SELECT p.conversation_id AS id, (SELECT count(*) ${UNREAD}) AS count FROM conversation_participants p WHERE p.user_id = ?`;

export type UnreadCount = { id: string; count: number };

/** How many messages are unread in each conversation; those with none are left out. */
export const unreadCounts = (powerSync: CommonPowerSyncDatabase, userId: string): WatchableQuery<UnreadCount[]> => ({
  toSQL: () => ({ sql: COUNTS, params: [userId] }),
  execute: async () => (await powerSync.getAll<UnreadCount>(COUNTS, [userId])).filter(({ count }) => count > 0),
});

type Unread = { firstId: string | null; lastId: string | null; lastAt: string | null };
const RANGE = `SELECT (SELECT m.id ${UNREAD} ORDER BY m.created_at, m.id LIMIT 1) AS firstId,
  (SELECT m.id ${UNREAD} ORDER BY m.created_at DESC, m.id DESC LIMIT 1) AS lastId, (SELECT max(m.created_at) ${UNREAD}) AS lastAt
  FROM conversation_participants p WHERE p.conversation_id = ? AND p.user_id = ?`;

/** From where to where the person hasn't read a conversation yet. */
export async function findUnread(powerSync: CommonPowerSyncDatabase, userId: string, conversationId: string) {
  const { firstId, lastId, lastAt } = (await powerSync.getOptional<Unread>(RANGE, [conversationId, userId])) ?? {};
  return firstId && lastId && lastAt ? { firstId, last: { id: lastId, createdAt: lastAt } } : undefined;
}

/** The person has read everything up to the date of a message. What they had read before stays read. */
export async function setReadUntil(powerSync: CommonPowerSyncDatabase, userId: string, conversationId: string, createdAt: string) {
  await powerSync.execute(
    `UPDATE conversation_participants SET last_read_at = ?, updated_at = ?
     WHERE conversation_id = ? AND user_id = ? AND coalesce(last_read_at, '') < ?`,
    [createdAt, clock.iso(), conversationId, userId, createdAt],
  );
}
