/*
 * Joins the notices in the shared store with the fetch state of the unread query, so that a
 * component gets list, counts and actions from one call. The subscription to the notices draws the
 * component again when they change, and the totals are then counted anew.
 */
import { useMemo } from 'react';
import { useUser } from '@/chat/store/chat-store';
import { type NotificationLevel, notificationTime, useNotificationsStore } from './notifications-store';
import { markNotificationsAsRead, refreshNotifications, useUnreadNotifications } from './unread-notifications';

/** The notices held on the device, newest first, with what the signed-in person hasn't read yet. */
export function useNotifications() {
  const userId = useUser()?.id;
  const unread = useUnreadNotifications();
  const notifications = useNotificationsStore((state) => state.notifications);
  // Read without subscribing, because these are functions; the subscription above is what brings
  // fresh counts.
  const { getUnreadCount, getTotalUnreadCount, getNotificationsByLevel, getUnreadCountByLevel, getTotalUnreadCountByLevel } =
    useNotificationsStore.getState();

  // The copy matters: sort works in place and would reorder the array that the store holds. Times
  // 5 and 6 come out as 6, 5.
  const sortedChatNotifications = useMemo(
    () => [...notifications].sort((a, b) => notificationTime(b) - notificationTime(a)),
    [notifications],
  );

  return {
    chatNotifications: sortedChatNotifications,
    sortedChatNotifications,
    isLoading: unread.isLoading,
    isFetching: unread.isFetching,
    isRefetching: unread.isRefetching,
    totalUnreadCount: getTotalUnreadCount(userId),
    pushNotificationCount: getTotalUnreadCountByLevel('PUSH', userId),
    inAppNotificationCount: getTotalUnreadCountByLevel('IN_APP', userId),
    // Binds the person's id, so that callers name only the conversation.
    getUnreadCountByConv: (conversationId: string) => getUnreadCount(conversationId, userId),
    getUnreadCountByLevel: (conversationId: string, level: NotificationLevel) => getUnreadCountByLevel(conversationId, level, userId),
    getTotalUnreadCountByLevel: (level: NotificationLevel) => getTotalUnreadCountByLevel(level, userId),
    getNotificationsByLevel,
    markAsRead: markNotificationsAsRead,
    refreshNotifications,
  };
}
