import type { CommonPowerSyncDatabase } from '@powersync/common';
import { rowsQuery } from '../watched-query';

/**
 * Has a row if a conversation without a message on this device has some on another one of the person: they wrote there before this device was
 * theirs. Who only joined later has none anywhere, and what was cleared here is gone.
 */
export const messagesElsewhere = (
  powerSync: CommonPowerSyncDatabase,
  { userId, deviceId }: { userId: string; deviceId: string },
  conversationId: string,
) =>
  rowsQuery(
    powerSync,
    `SELECT 1 FROM conversations c JOIN conversation_participants p ON p.conversation_id = c.id AND p.user_id = ?
     JOIN devices mine ON mine.user_id = p.user_id AND mine.device_id = ?
     JOIN devices other ON other.user_id = p.user_id AND other.device_id <> mine.device_id
     WHERE c.id = ? AND c.last_message_id NOT IN (SELECT id FROM deleted_messages)
     AND (c.type = 'direct' OR p.joined_at < mine.created_at) LIMIT 1`,
    [userId, deviceId, conversationId],
  );
