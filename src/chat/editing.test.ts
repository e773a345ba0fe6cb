/*
 * Checks two halves of correcting a message: until when and by whom it may be corrected, and what
 * becomes of the composer when a reply begins during a correction. The first half puts a fixed
 * time in place of the clock; the second runs startEdit and startReply against a real chat store.
 */
import { expect, test, vi } from 'vitest';
import { clock } from '@/platform/basics/clock';
import type { ChatConversation, ChatMessage } from './chat-message';
import { isEditable, startEdit } from './editing';
import { startReply } from './reply-context';
import { createChatStore } from './store/chat-store';

// The age limit is exclusive: 899,999 ms still passes and 900,000 doesn't. The other rows have age
// 0, so only the field they override can refuse them.
test.each([
  ['a moment before the limit', 899_999, {}, true],
  ['at the limit', 900_000, {}, false],
  ["somebody else's", 0, { senderId: 'jonas' }, false],
  ['a deleted one', 0, { deletedAt: '2026-01-01T00:00:00.000Z' }, false],
  ['one from a newer Mivra on another device', 0, { type: 'unknown' as const }, false],
])('%s can be corrected or not', (_, age, more, expected) => {
  const createdAt = '2026-01-01T00:00:00.000Z';
  // ageOf prefers a time held in the id, so the id 'm' must give none for createdAt to count here.
  vi.spyOn(clock, 'now').mockReturnValue(Date.parse(createdAt) + age);
  expect(isEditable({ id: 'm', type: 'text', senderId: 'me', createdAt, deletedAt: null, ...more }, 'me')).toBe(expected);
});

test('who answers during a correction writes the answer, with what they had begun before', () => {
  const store = createChatStore();
  const { setComposerText, getComposerText, getComposerEditContext, getComposerReplyContext } = store.getState();
  setComposerText('chat', 'half a thought');
  startEdit(store, 'chat', { id: 'own', content: 'an old text' });
  startReply(
    store,
    { id: 'other', senderId: 'jonas', content: 'Coming?' } as ChatMessage,
    { id: 'chat', type: 'direct' } as ChatConversation,
  );
  // The draft can come back because startEdit keeps it in the edit context as setAside before 'an
  // old text' overwrites it.
  expect(getComposerEditContext('chat')).toBeNull();
  expect(getComposerText('chat')).toBe('half a thought');
  expect(getComposerReplyContext('chat')).toMatchObject({ replyToMessageId: 'other' });
});
