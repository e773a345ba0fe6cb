import { useMemo } from 'react';
import { useUser } from '@/chat/chat-store';
import { type InAppNotification, type NotificationLevel, notificationTime, useNotificationsStore } from './notifications-store';

/** For who only marks them: using all notices draws a screen anew with each of them. */
export function markNotificationsAsRead(conversationId: string) {
  const { notifications: held, setNotifications } = useNotificationsStore.getState();
  const isNew = (record: InAppNotification) => record.conversationId === conversationId && !record.isRead;
  if (held.some(isNew)) setNotifications(held.map((record) => (isNew(record) ? { ...record, isRead: true } : record)));
}

/** The notices held on the device, newest first, with what the signed-in person hasn't read yet. */
export function useNotifications() {
  const userId = useUser()?.id;
  const notifications = useNotificationsStore((state) => state.notifications);
  const { getUnreadCount, getTotalUnreadCount, getNotificationsByLevel, getUnreadCountByLevel, getTotalUnreadCountByLevel } =
    useNotificationsStore.getState();

  const sortedChatNotifications = useMemo(
    () => [...notifications].sort((a, b) => notificationTime(b) - notificationTime(a)),
    [notifications],
  );

  return {
    chatNotifications: sortedChatNotifications,
    sortedChatNotifications,
    totalUnreadCount: getTotalUnreadCount(userId),
    pushNotificationCount: getTotalUnreadCountByLevel('PUSH', userId),
    inAppNotificationCount: getTotalUnreadCountByLevel('IN_APP', userId),
    getUnreadCountByConv: (conversationId: string) => getUnreadCount(conversationId, userId),
    getUnreadCountByLevel: (conversationId: string, level: NotificationLevel) => getUnreadCountByLevel(conversationId, level, userId),
    getTotalUnreadCountByLevel: (level: NotificationLevel) => getTotalUnreadCountByLevel(level, userId),
    getNotificationsByLevel,
    markAsRead: markNotificationsAsRead,
  };
}
