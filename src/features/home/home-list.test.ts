import { expect, it } from 'vitest';
import type { MessageWithRelations } from '@/data/messages/message-reader';
import type { ConversationHit } from '@/data/search/conversation-search';
import { deriveRow } from './derive-row';
import type { ConversationWithNotifications } from './home-conversations';
import { buildSearchList, sortHomeList } from './home-list';

const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 0, minute)).toISOString();
const chat = (name: string, minute?: number, isPinned = false) =>
  ({
    id: name,
    name,
    participants: [{ userId: 'me', isPinned }],
    lastMessage: minute === undefined ? null : { createdAt: at(minute) },
  }) as unknown as ConversationWithNotifications;

it('pinned chats stand first and by name, the others by their newest message', () => {
  const list = [chat('silent'), chat('old', 1), chat('Zoe', 9, true), chat('new', 5), chat('Ann', 2, true), chat('silent too')];
  expect(sortHomeList(list, 'me').map(({ name }) => name)).toEqual(['Ann', 'Zoe', 'new', 'old', 'silent', 'silent too']);
});

it('the question whether somebody comes back to a group stands where it was asked, not where they left', () => {
  const participants = [{ userId: 'me', status: 'pending', updatedAt: new Date(Date.UTC(2026, 0, 1, 0, 7)).toISOString() }];
  const asked = { ...chat('asked', 1), type: 'group', participants } as unknown as ConversationWithNotifications;
  expect(sortHomeList([chat('older', 5), asked, chat('newer', 9)], 'me').map(({ name }) => name)).toEqual(['newer', 'asked', 'older']);
  const row = deriveRow(asked, null, 'me');
  expect([row.previewText, row.previewTimestamp]).toEqual([expect.stringContaining('join'), Date.UTC(2026, 0, 1, 0, 7)]);
});

it('a chat in which something was pinned stands where the time in its row says', () => {
  const noticed = { ...chat('pinned in', 1), latestNotification: { messageTimestamp: Date.UTC(2026, 0, 1, 0, 7) / 1000 } };
  const list = sortHomeList([chat('older', 5), noticed as ConversationWithNotifications, chat('newer', 9)], 'me');
  expect(list.map(({ name }) => name)).toEqual(['newer', 'pinned in', 'older']);
  expect(list.map((item) => deriveRow(item, null, 'me').previewTimestamp)).toEqual([9, 7, 5].map((minute) => Date.parse(at(minute))));
});

it('a new group without messages stands where the person came to it', () => {
  const participants = [{ userId: 'me', joinedAt: at(7) }];
  const group = { ...chat('group'), participants } as unknown as ConversationWithNotifications;
  expect(sortHomeList([chat('older', 5), group, chat('newer', 9)], 'me').map(({ name }) => name)).toEqual(['newer', 'group', 'older']);
});

it('hits stand under their headings in the order of relevance, and only those of chats in the list', () => {
  const byId = new Map([chat('a'), chat('b')].map((item) => [item.id, item]));
  const conversationResults = [{ id: 'b' }, { id: 'archived' }, { id: 'a' }] as ConversationHit[];
  const messageResults = [
    { id: 'm1', conversationId: 'a' },
    { id: 'm2', conversationId: 'archived' },
  ] as MessageWithRelations[];
  const list = (orderedSections: ('messages' | 'conversations')[]) =>
    buildSearchList({ conversationResults, messageResults, orderedSections }, byId).map(({ id }) => id);
  expect(list([])).toEqual(['header_conversations', 'conversation_b', 'conversation_a', 'header_messages', 'message_m1']);
  expect(list(['messages', 'conversations'])[0]).toBe('header_messages');
  expect(list(['conversations'])).not.toContain('message_m1');
  expect(buildSearchList({ conversationResults: [], messageResults, orderedSections: [] }, new Map())).toEqual([]);
});
