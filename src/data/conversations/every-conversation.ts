import type { CommonPowerSyncDatabase } from '@powersync/common';
import { useMemo } from 'react';
import { stableList } from '@/platform/basics/stable-list';
import { rowCodec } from '../row-codec';
import { type ConversationRole, conversationRoles } from '../schema/conversations';
import { useDatabase } from '../use-database';
import { useThrottledWatchedQuery } from '../use-throttled-watched-query';
import type { WatchableQuery } from '../watched-query';
import { conversationListQuery } from './conversation-list';
import { conversationKeys } from './conversation-queries';

type Listed = Awaited<ReturnType<ReturnType<typeof conversationListQuery>['execute']>>[number];
type WithRole = Omit<Listed, 'participants'> & {
  participants: (Listed['participants'][number] & { conversationRole?: ConversationRole })[];
};

const OWN_ROLES = `SELECT r.* FROM conversation_participants p JOIN conversation_roles r ON r.id = p.role_id WHERE p.user_id = ?`;

/** The conversations as the home list has them, and the person's own role, which may say that they can write there. The newest message first. */
export function everyConversation(powerSync: CommonPowerSyncDatabase, userId: string): WatchableQuery<WithRole[]> {
  const list = conversationListQuery(powerSync, userId);
  const withRoles = stableList(
    ({ chat, role }: { chat: Listed; role?: ConversationRole }) => [chat.id, chat, JSON.stringify(role)],
    ({ chat, role }): WithRole => ({
      ...chat,
      participants: chat.participants.map((person) => (person.userId === userId ? { ...person, conversationRole: role } : person)),
    }),
  );
  return {
    keepsRows: true,
    toSQL: () => ({ sql: 'SELECT * FROM conversations, conversation_participants, contacts, conversation_roles', params: [] }),
    async execute() {
      const [chats, rows] = await Promise.all([list.execute(), powerSync.getAll<Record<string, unknown>>(OWN_ROLES, [userId])]);
      const roles = new Map(rows.map(rowCodec(conversationRoles).decode).map((role) => [role.conversationId, role]));
      // The ids of messages grow with time.
      const lastOf = ({ lastMessageId }: Listed) => lastMessageId ?? '';
      const newestFirst = [...chats].sort((a, b) => Number(lastOf(a) < lastOf(b)) - Number(lastOf(a) > lastOf(b)));
      return withRoles(newestFirst.map((chat) => ({ chat, role: roles.get(chat.id) })));
    },
  };
}

/** Every conversation on the device, current with the local database. */
export function useEveryConversation(userId: string) {
  const { powerSync } = useDatabase();
  const query = useMemo(() => everyConversation(powerSync, userId), [powerSync, userId]);
  return useThrottledWatchedQuery(conversationKeys.every, query);
}
