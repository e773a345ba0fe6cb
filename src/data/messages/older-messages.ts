import type { CommonPowerSyncDatabase } from '@powersync/common';
import { rowsQuery } from '../watched-query';

type Device = { userId: string; deviceId: string };

/** The status of a device that its person has left, and that has nothing of theirs any more. */
export const SIGNED_OUT = 'signed out';

/**
 * Has a row if somebody wrote in the conversation before the person came to this device, and says whether they have another one. Who only
 * joined later has no older messages anywhere, and what was cleared here is gone. `since` is when they came, if that is known.
 */
export const olderMessages = (
  powerSync: CommonPowerSyncDatabase,
  { userId, deviceId, since }: Device & { since?: string },
  conversationId: string,
) =>
  rowsQuery<{ has_other_device: number }>(
    powerSync,
    `SELECT EXISTS (SELECT 1 FROM devices other WHERE other.user_id = p.user_id AND other.device_id <> mine.device_id
       AND other.status IS NOT '${SIGNED_OUT}') AS has_other_device
     FROM conversations c JOIN conversation_participants p ON p.conversation_id = c.id AND p.user_id = ?
     JOIN devices mine ON mine.user_id = p.user_id AND mine.device_id = ?
     WHERE c.id = ? AND c.last_message_id <> '' AND c.last_message_id NOT IN (SELECT id FROM deleted_messages)
     AND (c.type = 'direct' OR p.joined_at < coalesce(?, mine.created_at)) LIMIT 1`,
    [userId, deviceId, conversationId, since ?? null],
  );

/** A conversation in which somebody has written, its last message, how far the person has read, and how many messages have come here. */
export type SpokenIn = { id: string; last: string; readUntil: string | null; count: number };

/** The conversations that had their words before the person came to this device. */
export const findSpokenIn = (powerSync: CommonPowerSyncDatabase, userId: string) =>
  powerSync.getAll<SpokenIn>(
    `SELECT c.id, c.last_message_id AS last, p.last_read_at AS readUntil,
       (SELECT count(*) FROM messages WHERE conversation_id = c.id) + (SELECT count(*) FROM missing_messages WHERE conversation_id = c.id) AS count
     FROM conversations c JOIN conversation_participants p ON p.conversation_id = c.id AND p.user_id = ?
     WHERE c.last_message_id <> '' AND p.status = 'active'`,
    [userId],
  );
