import { keepPreviousData } from '@tanstack/react-query';
import { useCallback, useMemo, useState } from 'react';
import { type UnreadNotifications, useGetUnreadChatNotificationsByConversationsQuery } from '@/api/notifications/notification-operations';
import {
  type InAppNotification,
  idOf,
  isUnreadFor,
  notificationTime,
  useNotificationsStore,
} from '@/api/notifications/notifications-store';
import { refreshNotifications } from '@/api/notifications/unread-notifications';
import { graphqlNotificationClient } from '@/api/requests/graphql-client';
import type { ChatConversation } from '@/chat/chat-message';
import { type ConversationFilter, isListed } from '@/chat/is-listed';
import { getConversationName, nameInLine } from '@/chat/people-names';
import { EMPTY_ARRAY } from '@/chat/store/chat-state';
import { useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { conversationListQuery } from '@/data/conversations/conversation-list';
import { conversationKeys } from '@/data/conversations/conversation-queries';
import { useDatabase } from '@/data/use-database';
import { useThrottledWatchedQuery } from '@/data/use-throttled-watched-query';
import { features } from '@/platform/basics/features';
import { groupBy } from '@/platform/basics/group-by';
import { once } from '@/platform/basics/once';
import { stableList } from '@/platform/basics/stable-list';
import { useStoreWhenSeen } from '@/platform/screen/sight';

/** A conversation as lists show it: named, with what is new in it and who is typing. */
export type ConversationWithNotifications = ChatConversation & {
  name: string;
  notifications: InAppNotification[];
  unreadCount: number;
  hasNewMessages: boolean;
  latestNotification?: InAppNotification;
  typingUsers: { userId: string; userName: string }[];
};

type Parts = {
  conversation: ChatConversation;
  userId: string;
  typing: Record<string, string> | undefined;
  notices: readonly InAppNotification[];
};

function toItem({ conversation, userId, typing = {}, notices }: Parts): ConversationWithNotifications {
  const notifications = notices.filter(({ notificationLevel }) => notificationLevel !== 'SILENT');
  const unreadCount = notifications.filter((notice) => isUnreadFor(notice, userId)).length;
  const newer = (latest: InAppNotification | undefined, notice: InAppNotification) =>
    latest && notificationTime(latest) >= notificationTime(notice) ? latest : notice;
  return {
    ...conversation,
    name: getConversationName(conversation, userId) ?? '',
    notifications,
    unreadCount,
    hasNewMessages: unreadCount > 0,
    latestNotification: notices.reduce(newer, undefined as InAppNotification | undefined),
    typingUsers: Object.keys(typing).flatMap((id) => {
      const userName = id === userId ? undefined : nameInLine(conversation.participants, id);
      return userName ? { userId: id, userName } : [];
    }),
  };
}

/** An item whose conversation, notices and typing people are as before stays the same object. */
export const createItems = () =>
  stableList(({ conversation, userId, typing, notices }: Parts) => [conversation.id, conversation, userId, typing, ...notices], toItem);

/** What the notification service counts as unread. Nothing where there is none, and until it has answered. */
function useToldNotifications(conversationIDs: string[], userId: string | undefined): UnreadNotifications[] | undefined {
  const variables = { conversationIDs };
  const { data, isError } = useGetUnreadChatNotificationsByConversationsQuery(graphqlNotificationClient, variables, {
    enabled: features.notificationService && Boolean(userId) && conversationIDs.length > 0,
    // A new conversation changes the key: the other badges stay while the new list is fetched.
    placeholderData: keepPreviousData as never,
  });
  return isError ? undefined : data?.GetUnreadChatNotificationsByConversations;
}

/** The person's conversations for lists, current with the local database, with what is new in them. */
export function useConversationsWithNotifications({ filterType = 'active' }: { filterType?: ConversationFilter } = {}) {
  const { powerSync } = useDatabase();
  const userId = useUser()?.id;
  const typingUsers = useStoreWhenSeen(useChatStoreApi(), (state) => state.typingUsers);
  const held = useStoreWhenSeen(useNotificationsStore, (state) => state.notifications);
  const [items] = useState(createItems);

  const query = useMemo(() => (powerSync && userId ? conversationListQuery(powerSync, userId) : null), [powerSync, userId]);
  const stored = useThrottledWatchedQuery(conversationKeys.withParticipants, query);
  const conversations: ChatConversation[] = stored.data ?? EMPTY_ARRAY;

  const conversationIds = useMemo(() => once(() => conversations.map(({ id }) => id).sort()), [conversations]);
  const told = useToldNotifications(features.notificationService ? conversationIds() : EMPTY_ARRAY, userId);

  const notices = useMemo(() => {
    const silent = held.filter(({ notificationLevel }) => notificationLevel === 'SILENT');
    const all = told ? [...told.flatMap(({ notifications }) => notifications), ...silent] : held;
    return groupBy(all, (record) => idOf(record, 'conversation'));
  }, [held, told]);
  const listed = useMemo(
    () => (userId ? conversations.filter((conversation) => isListed(conversation, userId, filterType)) : EMPTY_ARRAY),
    [conversations, userId, filterType],
  );
  const conversationsWithNotifications = useMemo(
    () =>
      items(
        listed.map((conversation) => ({
          conversation,
          userId: userId ?? '',
          typing: typingUsers[conversation.id],
          notices: notices(conversation.id),
        })),
      ),
    [items, listed, userId, typingUsers, notices],
  );
  const getUnreadCount = useCallback(
    (id: string) => conversationsWithNotifications.find((item) => item.id === id)?.unreadCount ?? 0,
    [conversationsWithNotifications],
  );
  const { refetch } = stored;
  const refresh = useCallback(async () => {
    await Promise.all([refetch(), refreshNotifications()]);
  }, [refetch]);

  return {
    conversationsWithNotifications,
    conversations,
    getUnreadCount,
    rawNotificationsData: told,
    // One page holds all of them.
    hasNextPage: false,
    fetchNextPage: async () => ({ data: undefined, pageParam: undefined }),
    refetch: refresh,
    refreshNotifications: refresh,
    isLoading: stored.isLoading,
    error: stored.error,
    // Getters: thousands of conversations are gone through only for those who ask.
    get chatNotifications() {
      return conversationsWithNotifications.flatMap(({ notifications }) => notifications);
    },
    get totalUnreadCount() {
      return conversationsWithNotifications.reduce((sum, { unreadCount }) => sum + unreadCount, 0);
    },
    get conversationIds() {
      return conversationIds();
    },
    // The query draws whoever reads these anew at every fetch.
    get isFetching() {
      return stored.isFetching;
    },
    get isRefetching() {
      return stored.isRefetching;
    },
  };
}
