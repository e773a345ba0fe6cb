import { beforeEach, expect, it } from 'vitest';
import { type InAppNotification, useNotificationsStore } from '@/api/notifications/notifications-store';
import type { ChatConversation } from '@/chat/chat-message';
import { createItems } from './home-conversations';

const conversation = {
  id: 'c',
  type: 'direct',
  participants: [{ userId: 'me' }, { userId: 'bo', userAlias: 'Bo' }],
} as ChatConversation;

const notice = (_id: string, fields: Partial<InAppNotification> = {}): InAppNotification => ({
  _id,
  conversationId: 'c',
  userId: 'me',
  senderId: 'bo',
  notificationLevel: 'IN_APP',
  isRead: false,
  messageTimestamp: 5,
  ...fields,
});

it('an item counts what is new from others, names the newest notice, and stays the same without a change', () => {
  const items = createItems();
  const notices = [
    notice('a'),
    notice('own', { senderId: 'me' }),
    notice('read', { isRead: true }),
    notice('b', { notificationLevel: 'SILENT' }),
  ];
  const parts = { conversation, userId: 'me', typing: { me: 'Me', bo: 'My new IBAN is DE12 3456', ada: 'Ada' }, notices };
  const [item] = items([parts]);
  expect(item).toMatchObject({ name: 'Bo', unreadCount: 1, hasNewMessages: true, typingUsers: [{ userId: 'bo', userName: 'Bo' }] });
  expect(item?.latestNotification?._id).toBe('a');
  expect(items([{ ...parts, notices: [...notices] }])[0]).toBe(item);
  expect(items([{ ...parts, notices: [...notices, notice('new', { messageTimestamp: 6 })] }])[0]).toMatchObject({ unreadCount: 2 });
});

const store = () => useNotificationsStore.getState();
beforeEach(() => store().clearNotifications());

it('the store counts unread notices for the person, and finds one by its own id or its message', () => {
  store().setNotifications([
    notice('1', { messageID: 'm' }),
    notice('2', { messageID: 'm', userId: 'somebody else' }),
    notice('3', { notificationLevel: 'SILENT' }),
    notice('4', { conversationId: 'd', isRead: undefined }),
  ]);
  expect([store().getUnreadCount('c', 'me'), store().getUnreadCount('c'), store().getTotalUnreadCount('me')]).toEqual([1, 2, 3]);
  expect(store().getUnreadCountByLevel('c', 'SILENT', 'me')).toBe(1);
  store().updateNotification('m', { isRead: true });
  expect(store().getUnreadCount('c')).toBe(0);
  store().removeNotification('4');
  expect(store().notifications.map(({ _id }) => _id)).toEqual(['1', '2', '3']);
});
