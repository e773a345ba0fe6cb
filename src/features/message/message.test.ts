/*
 * Checks the delivery state, the spoken sentence and the count of large emojis with tables of
 * cases. The small builders below make partial messages and chats, cast to the full types, so a
 * case names only the fields that matter to it.
 */
import { expect, it } from 'vitest';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import { countBigEmojis } from './emoji-text';
import { messageSentence } from './message-sentence';
import { type DeliveryStatus, messageStatus } from './message-status';

/**
 * Made from local parts (the month counts from 0, so 2 is March), so that the expected 9:05 PM
 * doesn't hang on the machine's time zone.
 */
const createdAt = new Date(2026, 2, 5, 21, 5).toISOString();
const message = (more: object) => ({ id: 'm', senderId: 'me', conversationId: 'c', createdAt, ...more }) as ChatMessage;
/**
 * Only the number of receipts matters to messageStatus, so each has nothing but an id.
 */
const readers = (count: number) => ({ readReceipts: Array.from({ length: count }, (_, n) => ({ id: `${n}` })) });
const direct = { type: 'direct' } as ChatConversation;
/**
 * Three others are active once the sender is taken off. The one who left doesn't count, so two
 * receipts give 'sent' and three give 'read'.
 */
const group = {
  type: 'group',
  participants: ['active', 'active', 'active', 'active', 'left'].map((status) => ({ status })),
} as ChatConversation;

it.each<[string, object, ChatConversation | undefined, DeliveryStatus | null]>([
  ['failed, whoever has read it', { status: 'failed', ...readers(1) }, direct, 'failed'],
  ['on its way', { status: 'sending' }, direct, 'sending'],
  ['"read" without a reader', { status: 'read' }, direct, 'sent'],
  ['on the other device', { status: 'sent', deliveredAt: createdAt }, direct, 'delivered'],
  ['read by the other', { status: 'sent', ...readers(1) }, direct, 'read'],
  ['read by some', { deliveredAt: createdAt, ...readers(2) }, group, 'sent'],
  ['read by all', readers(3), group, 'read'],
  ['read, nobody knows where', readers(1), undefined, null],
])('an own message is %s', (_, more, conversation, status) => {
  expect(messageStatus({ message: message(more), conversation })).toBe(status);
});

it.each<[object, DeliveryStatus | null, string]>([
  [{ content: 'Ask @[Ida Berg](u1)', isEdited: true }, 'read', 'You: Ask @Ida Berg, 9:05 PM, edited, read'],
  [{ content: 'Hello', senderId: 'mara' }, null, 'Mara: Hello, 9:05 PM'],
  [{ senderId: 'mara', deletedAt: createdAt, isDeletedForAll: true }, null, 'Mara: This message was deleted, 9:05 PM'],
  [{ senderId: 'mara', deletedAt: createdAt }, null, 'Mara: You deleted this message, 9:05 PM'],
  [{ type: 'media', media: [{ type: 'image/png' }, { type: 'image/png' }] }, 'sent', 'You: 2 Photos, 9:05 PM, sent'],
])('a screen reader says a message in one sentence: %o', (more, status, sentence) => {
  // The case's fields are spread over the defaults: a senderId of 'mara' replaces 'me' and makes
  // isOwn false.
  const one = message(more);
  expect(messageSentence({ message: one, isOwn: one.senderId === 'me', senderName: 'Mara', status })).toBe(sentence);
});

// A joined sequence counts as one emoji, as the family does. Four emojis give 0, and so does an
// emoji beside letters.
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
