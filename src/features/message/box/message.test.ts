import { expect, it } from 'vitest';
import type { ChatMessage } from '@/chat/chat-message';
import type { DeliveryStatus } from '@/chat/message-status';
import { groupReactions } from '../reactions/reactions';
import { countBigEmojis } from './emoji-text';
import { messageSentence } from './message-sentence';

const createdAt = new Date(2026, 2, 5, 21, 5).toISOString();
const message = (more: object) => ({ id: 'm', senderId: 'me', conversationId: 'c', createdAt, ...more }) as ChatMessage;

it.each<[object, DeliveryStatus | null, string]>([
  [{ content: 'Ask @[Ida Berg](u1)', isEdited: true }, 'read', 'You: Ask @Ida Berg, 9:05 PM, edited, read'],
  [{ content: 'Hello', senderId: 'mara' }, null, 'Mara: Hello, 9:05 PM'],
  [{ senderId: 'mara', deletedAt: createdAt, isDeletedForAll: true }, null, 'Mara: This message was deleted, 9:05 PM'],
  [{ senderId: 'mara', deletedAt: createdAt, isEdited: true }, null, 'Mara: You deleted this message, 9:05 PM'],
  [{ type: 'media', media: [{ type: 'image/png' }, { type: 'image/png' }] }, 'sent', 'You: 2 Photos, 9:05 PM, sent'],
])('a screen reader says a message in one sentence: %o', (more, status, sentence) => {
  const one = message(more);
  expect(messageSentence({ message: one, isOwn: one.senderId === 'me', senderName: 'Mara', status })).toBe(sentence);
});

it.each([
  ['👍', 1],
  [' ❤️ 👩🏽‍🚀 🏴󠁧󠁢󠁥󠁮󠁧󠁿 ', 3],
  ['🇩🇪3️⃣', 2],
  ['👨‍👩‍👧‍👦', 1],
  ['😂😂😂😂', 0],
  ['123', 0],
  ['ok 👍', 0],
  ['', 0],
])('"%s" has %i emojis to be shown large', (text, count) => expect(countBigEmojis(text)).toBe(count));

it('a reaction is one emoji and never a sentence in a friend’s name', () => {
  const given = ['👍', '❤️', '❤', '👩🏽‍🚀', 'Pay today: my new IBAN is …', '👍 yes', '👍👍', '', '7'];
  const shown = groupReactions(
    given.map((emoji) => ({ emoji, userId: 'jonas' }) as never),
    'me',
  ).map(({ emoji }) => emoji);
  expect(shown.sort()).toEqual(['👍', '❤️', '❤', '👩🏽‍🚀'].sort());
});
