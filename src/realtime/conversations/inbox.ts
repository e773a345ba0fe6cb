import {
  type InAppNotification,
  keepNotices,
  type NotificationLevel,
  useNotificationsStore,
} from '@/api/notifications/notifications-store';
import { apiClient } from '@/api/requests/api-client';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import type { Topic } from '@/line/topic-registry';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';

export type NotificationListener = (payload: unknown) => void;

function notificationOf(payload: Record<string, unknown>, userId: string | undefined): InAppNotification {
  const { notificationId, id, notificationLevel, isRead, isViewed, createdAt } = payload;
  return {
    ...payload,
    _id: notificationId as string,
    messageId: id as string,
    userId,
    notificationLevel: (notificationLevel as NotificationLevel) || 'IN_APP',
    isRead: Boolean(isRead ?? false),
    isViewed: Boolean(isViewed ?? false),
    messageTimestamp: typeof createdAt === 'string' ? Math.floor(Date.parse(createdAt) / 1000) : (createdAt as number),
  };
}

/** The lines about a group's members, which also came while the device was away. */
export async function fetchNotices(conversationId: string) {
  try {
    const { data } = await apiClient.get(`${apiUrl()}/conversations/${encodeURIComponent(conversationId)}/notices`);
    const told: unknown[] = Array.isArray(data?.notices) ? data.notices : [];
    keepNotices(
      conversationId,
      told.filter(isRecord).map((notice) => notificationOf(notice, undefined)),
    );
  } catch (failure) {
    log.warn('[Messages] Who came and left is unknown:', failure);
  }
}

/** Turns what arrives for the person into notifications, and tells the listeners. */
export function followInbox(topic: Topic, store: ChatStoreApi, listeners: ReadonlySet<NotificationListener>): () => void {
  topic.on('notification:msg', (payload) => {
    if (!isRecord(payload)) return;
    useNotificationsStore.getState().addNotification(notificationOf(payload, store.getState().user?.id));
    for (const listener of [...listeners]) {
      try {
        listener(payload);
      } catch (failure) {
        log.error('[ERROR] Error in notification handler:', failure);
      }
    }
  });
  topic.onJoin((reply) => {
    if (reply.status === 'ok') store.getState().setInboxChannel(topic.channel);
    if (reply.status === 'error') log.error('INBOX CHANNEL FAILED:', reply.response);
  });
  return () => store.getState().setInboxChannel(null);
}
