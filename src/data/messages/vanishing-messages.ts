import type { CommonPowerSyncDatabase } from '@powersync/common';

/** They delete themselves within minutes, so they are among the last. */
const LAST = 300;

type Vanishing = { id: string; conversationId: string /** in milliseconds */; due: number };

/** The messages that delete themselves, the next one first. What isn't sent yet has all its time before it. */
export const findVanishing = (powerSync: CommonPowerSyncDatabase): Promise<Vanishing[]> =>
  powerSync.getAll(
    `SELECT m.id, m.conversation_id AS conversationId,
       (julianday(m.created_at) - 2440587.5) * 86400000 + json_extract(m.metadata, '$.vanishesAfter') * 1000 AS due
     FROM conversations c CROSS JOIN messages m ON m.id IN (SELECT id FROM messages WHERE conversation_id = c.id ORDER BY created_at DESC LIMIT ${LAST})
     WHERE c.auto_delete_messages > 0 AND m.status NOT IN ('sending', 'failed') AND json_extract(m.metadata, '$.vanishesAfter') > 0
     ORDER BY due`,
  );
