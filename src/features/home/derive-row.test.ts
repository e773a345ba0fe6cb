import { expect, it } from 'vitest';
import type { ChatMessage } from '@/chat/chat-message';
import { deriveRow, type RowContent, rowSignature } from './derive-row';
import type { ConversationWithNotifications } from './home-conversations';

const at = (second: number) => new Date(Date.UTC(2026, 0, 1, 12, 0, second)).toISOString();
const message = (id: string, fields: Partial<ChatMessage> = {}) =>
  ({ id, type: 'text', content: id, senderId: 'me', createdAt: at(10), status: 'sent', ...fields }) as ChatMessage;
const readBy = (...users: string[]) => ({ readReceipts: users.map((userId) => ({ userId })) }) as Partial<ChatMessage>;
const people = (...ids: string[]) => ids.map((userId) => ({ userId, status: 'active' }));

type Item = Partial<Omit<ConversationWithNotifications, 'participants'>> & { participants?: object[] };
const chat = (fields: Item = {}) =>
  ({ id: 'c', type: 'direct', name: 'Bo', participants: people('me', 'bo'), typingUsers: [], ...fields }) as ConversationWithNotifications;

it.each<[string, ChatMessage | undefined, ChatMessage | null, string]>([
  ['the database’s copy when both are the same age', message('stored'), message('local'), 'stored'],
  ['a newer one on screen', message('stored'), message('local', { createdAt: at(11) }), 'local'],
  ['the screen’s copy while it is on its way', message('a'), message('a', { content: 'on its way', status: 'sending' }), 'on its way'],
  ['the screen’s when there is no other', undefined, message('local'), 'local'],
])('a row shows %s', (_, lastMessage, local, text) => {
  expect(deriveRow(chat({ lastMessage }), local, 'me').previewText).toBe(text);
});

it.each<[string | null, Item, Partial<ChatMessage>]>([
  [null, {}, { senderId: 'bo' }],
  ['delivered', {}, { deliveredAt: at(11) }],
  ['delivered', { type: 'group', participants: people('me', 'bo', 'ada') }, readBy('bo')],
])('the mark is %s for %o with %o', (mark, fields, lastMessage) => {
  expect(deriveRow(chat({ ...fields, lastMessage: message('m', lastMessage) }), null, 'me').lastMessageStatus).toBe(mark);
});

it('the time is that of the message or of a later notice, which counts in seconds', () => {
  const time = (lastMessage?: ChatMessage, noticeAt?: number) =>
    deriveRow(chat({ lastMessage, latestNotification: noticeAt ? { messageTimestamp: noticeAt } : undefined }), null, 'me')
      .previewTimestamp;
  const seconds = Date.parse(at(10)) / 1000;
  expect([time(), time(message('m')), time(message('m'), seconds + 5), time(message('m'), seconds - 5), time(undefined, seconds)]).toEqual([
    null,
    seconds * 1000,
    (seconds + 5) * 1000,
    seconds * 1000,
    seconds * 1000,
  ]);
});

it('only what a row shows draws it anew', () => {
  const props: RowContent = {
    item: chat({ lastMessage: message('m') }),
    localLatestMessage: null,
    unreadCount: 0,
    userId: 'me',
    isSearchResult: false,
    isSelection: false,
    selected: false,
  };
  const signature = (change: Partial<RowContent>) => rowSignature({ ...props, ...change });
  const same = signature({});
  expect(signature({ item: { ...props.item, description: 'new', updatedAt: at(50) } })).toBe(same);
  const typing = (...names: string[]) => ({ ...props.item, typingUsers: names.map((userName) => ({ userId: userName, userName })) });
  expect(signature({ item: typing('Bo') })).toContain('Bo is typing...');
  expect(signature({ item: typing('Bo', 'Ada') })).toContain('2 people are typing...');
  for (const change of [{ unreadCount: 1 }, { selected: true }, { localLatestMessage: message('new', { createdAt: at(20) }) }])
    expect(signature(change)).not.toBe(same);
});
