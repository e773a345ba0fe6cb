/*
 * Feeds one topic's events into two stores. A notice that can be read becomes a notification first
 * and then goes on to the listeners as the raw payload, while the reply to a join decides whether
 * the chat store gets the channel. The function given back only takes the channel out again.
 */
import { notificationOf, readNotice, useNotificationsStore } from '@/api/notifications/notifications-store';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import type { Topic } from '@/line/topic-registry';
import { log } from '@/platform/basics/log';

export type NotificationListener = (payload: unknown) => void;

/** Turns what arrives for the person into notifications, and tells the listeners. */
export function followInbox(topic: Topic, store: ChatStoreApi, listeners: ReadonlySet<NotificationListener>): () => void {
  topic.on('notification:msg', (payload) => {
    const notice = readNotice(payload);
    if (!notice) return;
    useNotificationsStore.getState().addNotification(notificationOf(notice, store.getState().user?.id));
    // A copy, so that a listener which adds or removes others doesn't change who hears this
    // payload.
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
