/*
 * Keeps three places in step about what is unread: the notices in the store, the cached answers of
 * the notification service, and the service itself. The hook copies the service's list into the
 * store. Marking as read changes the store and the cache at once, then tells the service, and at
 * the end asks it anew, whether that went well or not. Silent records, the lines between messages,
 * are left alone when lists are replaced or messages go.
 */
import { MutationObserver } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useUser } from '@/chat/store/chat-store';
import { features } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { queryClient } from '../query-client';
import { graphqlNotificationClient } from '../requests/graphql-client';
import {
  useGetUnreadChatNotificationsByConversationsQuery,
  useGetUnreadChatNotificationsQuery,
  useMarkChatNotificationsAsReadMutation,
} from './notification-operations';
import { type InAppNotification, idOf, useNotificationsStore } from './notifications-store';

const UNREAD = { limit: 1000 };
const unreadKey = useGetUnreadChatNotificationsQuery.getKey(UNREAD);
/**
 * Without variables, so that it matches the cached lists for whatever conversations were asked
 * for.
 */
const byConversationsKey = useGetUnreadChatNotificationsByConversationsQuery.getKey();
type ByConversations = Awaited<ReturnType<ReturnType<typeof useGetUnreadChatNotificationsByConversationsQuery.fetcher>>>;

/** Asks the notification service anew for whatever is shown of it. */
export async function refreshNotifications() {
  if (!features.notificationService) return;
  await Promise.all([unreadKey, byConversationsKey].map((queryKey) => queryClient.invalidateQueries({ queryKey })));
}

const setRead = (ids: Set<unknown>, isRead: boolean) => {
  const { notifications, setNotifications } = useNotificationsStore.getState();
  setNotifications(notifications.map((record) => (ids.has(record._id) ? { ...record, isRead } : record)));
};

/** What was told of messages that are gone. The lines between the messages stay. */
export function forgetNotificationsOf(messageIds: string[]) {
  const gone = new Set<unknown>(messageIds);
  // A record without a message id stays as well, since undefined is never in the set.
  const isLeft = (record: InAppNotification) => record.notificationLevel === 'SILENT' || !gone.has(idOf(record, 'message'));
  const { notifications, setNotifications } = useNotificationsStore.getState();
  // Setting a filtered copy draws the screens that use the list anew, so it is done only if
  // something goes.
  if (!notifications.every(isLeft)) setNotifications(notifications.filter(isLeft));
  queryClient.setQueriesData<ByConversations>({ queryKey: byConversationsKey }, (data) => {
    const told = data?.GetUnreadChatNotificationsByConversations;
    if (!told || told.every(({ notifications }) => notifications.every(isLeft))) return data;
    // The count is taken from what is left: of three notices with one gone, it becomes 2.
    const left = told.map((unread) => ({ ...unread, notifications: unread.notifications.filter(isLeft) }));
    return {
      GetUnreadChatNotificationsByConversations: left.flatMap((unread) =>
        unread.notifications.length ? { ...unread, unreadCount: unread.notifications.length } : [],
      ),
    };
  });
}

/** For who only marks them: using all notices draws a screen anew with each of them. */
export async function markNotificationsAsRead(conversationId: string) {
  const isNew = (record: InAppNotification) => idOf(record, 'conversation') === conversationId && !record.isRead;
  const held = useNotificationsStore.getState().notifications.filter(isNew);
  const lists = queryClient.getQueriesData<ByConversations>({ queryKey: byConversationsKey });
  const listed = lists.flatMap(([, data]) => data?.GetUnreadChatNotificationsByConversations ?? []);
  const told = listed.flatMap(({ conversationID, notifications }) => (conversationID === conversationId ? notifications : []));
  // A notice can be both in the store and in a cached list; the set sends its id once. Those
  // without an id are skipped.
  const ids = new Set([...held, ...told].flatMap(({ _id }) => _id ?? []));
  if (!ids.size) return;
  // Comes before the first await, so that the badge falls without waiting for the service.
  setRead(ids, true);
  if (!features.notificationService) return;
  queryClient.setQueriesData<ByConversations>({ queryKey: byConversationsKey }, (data) => {
    const others = data?.GetUnreadChatNotificationsByConversations.filter(({ conversationID }) => conversationID !== conversationId);
    // Where nothing is cached yet, undefined is returned, and React Query leaves the entry as it
    // is.
    return others && { GetUnreadChatNotificationsByConversations: others };
  });
  try {
    // Offline, the mutation is paused until there is a connection.
    await new MutationObserver(queryClient, {
      mutationFn: useMarkChatNotificationsAsReadMutation.fetcher(graphqlNotificationClient, { notifications: [...ids] }),
    }).mutate();
  } catch (failure) {
    log.error('[useNotifications] Failed to mark notifications as read:', failure);
    // Needed besides the refresh: if the service answers the same list as before, the effect below
    // doesn't run and wouldn't correct the store.
    setRead(ids, false);
  }
  // After a failure, this also brings back the conversation that was taken out of the cached
  // lists.
  await refreshNotifications();
}

/** Keeps the notices of the device as the notification service has them. The lines between messages come from elsewhere, and stay. */
export function useUnreadNotifications() {
  const userId = useUser()?.id;
  const query = useGetUnreadChatNotificationsQuery(graphqlNotificationClient, UNREAD, {
    enabled: Boolean(userId) && features.notificationService,
  });
  const told = query.data?.GetUnreadChatNotifications;
  useEffect(() => {
    // No answer yet leaves the store as it is, whereas an empty list clears all but the silent
    // records.
    if (!told) return;
    const { notifications, setNotifications } = useNotificationsStore.getState();
    const silent = notifications.filter(({ notificationLevel }) => notificationLevel === 'SILENT');
    setNotifications([...told, ...silent]);
  }, [told]);
  return query;
}
