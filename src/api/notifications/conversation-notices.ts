import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { features } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { openFastStore } from '@/platform/storage/fast-store';
import { apiClient } from '../requests/api-client';
import { conversationAddress } from '../requests/conversations-api';
import { graphqlNotificationClient } from '../requests/graphql-client';
import { useDeleteChatNotificationsByConversationMutation } from './notification-operations';
import { idOf, keepNotices, notificationOf, readNotices, useNotificationsStore } from './notifications-store';

// The lines between a conversation's messages: who came and left, and who has pinned what.

/** The conversations whose lines the server hasn't put away yet. */
const waiting = () => openFastStore('cleared-notices');
onClearPersonalData('cleared notices', () => waiting().clear());

/** Whether the server still tells of lines that the person has put away. */
export const isClearing = (conversationId: string) => waiting().read(conversationId) !== undefined;

/** Puts away what a conversation shows besides messages, for all devices of the person. Without a connection the next visit sees to it. */
export async function clearNotices(conversationId: string) {
  const { notifications, setNotifications } = useNotificationsStore.getState();
  setNotifications(notifications.filter((notice) => idOf(notice, 'conversation') !== conversationId));
  waiting().write(conversationId, 'waits');
  try {
    if (features.notificationService)
      await useDeleteChatNotificationsByConversationMutation.fetcher(graphqlNotificationClient, { conversation: conversationId })();
    else await apiClient.delete(conversationAddress(conversationId, '/notices'));
    waiting().remove(conversationId);
  } catch (failure) {
    log.warn('[ChatHeader] Failed to delete notifications:', failure);
  }
}

/** The server knows all of them, also those that came while the device was away. */
export async function fetchNotices(conversationId: string) {
  if (isClearing(conversationId)) await clearNotices(conversationId);
  if (isClearing(conversationId)) return;
  const { notifications } = useNotificationsStore.getState();
  try {
    const { data } = await apiClient.get(conversationAddress(conversationId, '/notices'));
    const told = readNotices(data?.notices).map((notice) => notificationOf(notice, undefined));
    keepNotices(conversationId, told, notifications);
  } catch (failure) {
    log.warn('[Messages] Who came and left is unknown:', failure);
  }
}
