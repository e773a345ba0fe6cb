import type { CommonPowerSyncDatabase } from '@powersync/common';
import type { Conversation, ConversationParticipant } from '../schema/conversations';
import { rowsQuery } from '../watched-query';

const OWN_ROW = `SELECT status, (SELECT type FROM conversations WHERE id = conversation_id) AS type
  FROM conversation_participants WHERE conversation_id = ? AND user_id = ?`;

/** How somebody belongs to a conversation; no row when they don't, or when it hasn't come yet. */
export const ownMembership = (powerSync: CommonPowerSyncDatabase, userId: string, conversationId: string) =>
  rowsQuery<Pick<ConversationParticipant, 'status'> & Pick<Conversation, 'type'>>(powerSync, OWN_ROW, [conversationId, userId]);
