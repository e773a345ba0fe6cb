/*
 * Checks how the conversation list is put together: under which filters a conversation appears,
 * what its item counts and names, and how the store of notices counts underneath. The first two
 * parts work on plain objects made by small builders. The last one uses the shared store, which is
 * emptied before each test.
 */
import { beforeEach, expect, it } from 'vitest';
import type { ChatConversation } from '@/chat/chat-message';
import { type InAppNotification, useNotificationsStore } from '../notifications/notifications-store';
import { createItems, isListed } from './conversations-with-notifications';

const conversation = (type: string, status: string, isArchived?: boolean) =>
  ({
    id: 'c',
    type,
    participants: [
      { userId: 'me', status, isArchived },
      { userId: 'bo', userAlias: 'Bo' },
    ],
  }) as unknown as ChatConversation;

// The last column holds the filters that must match, in the order in which the test asks for them.
// A pending direct chat is still listed as active, while a pending group is listed nowhere.
// Whoever has left finds the conversation only where archived ones are shown, not under "all".
it.each([
  ['group', 'active', undefined, 'active all with-archive'],
  ['group', 'active', true, 'archived all with-archive'],
  ['direct', 'pending', undefined, 'active pending all with-archive'],
  ['group', 'pending', undefined, ''],
  ['group', 'left', undefined, 'archived with-archive'],
  ['direct', 'left', undefined, 'archived with-archive'],
])('a %s whose member is %s (archived: %s) is listed under "%s"', (type, status, isArchived, filters) => {
  const found = ['active', 'archived', 'pending', 'all', 'with-archive'].filter((filter) =>
    isListed(conversation(type, status, isArchived), 'me', filter),
  );
  expect(found.join(' ')).toBe(filters);
  // Somebody who is no participant gets nothing, even under the widest filter.
  expect(isListed(conversation(type, status, isArchived), 'stranger', 'all')).toBe(false);
});

/**
 * By default a notice counts as unread: it comes from somebody else, isn't silent and hasn't been
 * read. The given fields come last and so replace these.
 */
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
  // Of the four notices only "a" counts, as the others are the person's own, read or silent. The
  // person's own typing is left out too.
  const parts = { conversation: conversation('direct', 'active'), userId: 'me', typing: { me: 'Me', bo: 'Bo' }, notices };
  const [item] = items([parts]);
  expect(item).toMatchObject({ name: 'Bo', unreadCount: 1, hasNewMessages: true, typingUsers: [{ userId: 'bo', userName: 'Bo' }] });
  expect(item?.latestNotification?._id).toBe('a');
  // A new array with the same notices must give the very same object, so that a memoized row
  // needn't be drawn again.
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
  // In "c" the person has one, notice 1, because the silent notice 3 stays out. Without a person
  // notice 2 joins it, which makes two.
  expect([store().getUnreadCount('c', 'me'), store().getUnreadCount('c'), store().getTotalUnreadCount('me')]).toEqual([1, 2, 3]);
  expect(store().getUnreadCountByLevel('c', 'SILENT', 'me')).toBe(1);
  // No notice has the id "m", so it is matched as a message and marks both 1 and 2 as read. The
  // silent one is still unread, yet the count is 0.
  store().updateNotification('m', { isRead: true });
  expect(store().getUnreadCount('c')).toBe(0);
  store().removeNotification('4');
  expect(store().notifications.map(({ _id }) => _id)).toEqual(['1', '2', '3']);
});
