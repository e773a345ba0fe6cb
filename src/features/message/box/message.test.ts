/*
 * Checks how a message is put into words: the sentence for a screen reader, the note of when it
 * was written, the count of large emojis and which reactions are kept. The messages are partial
 * objects cast to ChatMessage, so each carries just the fields its case needs. Dates are built
 * from local parts and read back in local time, so the expected hours don't hang on the machine's
 * time zone.
 */
import { expect, it } from 'vitest';
import type { ChatMessage } from '@/chat/chat-message';
import type { DeliveryStatus } from '@/chat/message-status';
import { newId } from '@/platform/basics/ids';
import { groupReactions } from '../reactions/reactions';
import { countBigEmojis } from './emoji-text';
import { messageSentence } from './message-sentence';
import { timesOf } from './message-time';

const createdAt = new Date(2026, 2, 5, 21, 5).toISOString();
/**
 * The case's own fields are spread last, so they replace the defaults, as the sender or the id.
 */
const message = (more: object) => ({ id: 'm', senderId: 'me', conversationId: 'c', createdAt, ...more }) as ChatMessage;

// In the fourth case isDeletedForAll is missing, so the notice speaks to the reader although Mara
// wrote the message, and deletedAt keeps "edited" out. A null status is filtered out before
// joining, so no comma trails.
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

it('an answer that was put below a later question says when it was written, and a clock that always goes wrong nothing', () => {
  const at = (hour: number, minute: number) => new Date(2026, 2, 5, hour, minute).getTime();
  // The id holds the writer's time and createdAt the server's, so the lag is `came` minus
  // `written`.
  const from = (senderDeviceId: string, written: number, came: number) =>
    message({ id: newId(written), createdAt: new Date(came).toISOString(), senderDeviceId, content: 'Yes' });
  // For "right" the lags are 1 and 45 minutes. The smallest counts as usual, so one late message
  // doesn't excuse another.
  const others = [from('slow', at(9, 0), at(9, 12)), from('right', at(9, 0), at(9, 1)), from('right', at(7, 0), at(7, 45))];
  const read = (answer: ChatMessage) => timesOf(answer, [answer, ...others]);
  expect(read(from('right', at(10, 1), at(10, 31)))).toBe('10:31 AM, written 10:01 AM');
  expect(read(from('right', at(-3, 0), at(10, 31)))).toBe('10:31 AM, written Mar 4, 9:00 PM');
  // The lag of 12 minutes is what this device also had at 9:00, so nothing is left to tell.
  expect(read(from('slow', at(10, 0), at(10, 12)))).toBe('10:12 AM');
  // Held back together.
  const both = [from('other', at(10, 1), at(10, 31)), from('other', at(10, 2), at(10, 32))];
  // Written a minute apart, neither may serve as proof of the other's usual lag.
  expect(both.map((one) => timesOf(one, both))).toEqual(['10:31 AM, written 10:01 AM', '10:32 AM, written 10:02 AM']);
  // The lag is minus one hour and `ahead` is one hour, which cancel out without other messages to
  // compare.
  expect(timesOf(from('mine', at(11, 0), at(10, 0)), [], 3_600_000)).toBe('10:00 AM');
  const answer = from('new', at(10, 1), at(10, 31));
  expect(messageSentence({ message: answer, isOwn: false, senderName: 'Jonas', status: null })).toBe(
    'Jonas: Yes, 10:31 AM, written 10:01 AM',
  );
});

// Joined sequences count once and spaces not at all. Digits have the Unicode emoji property too,
// so "123" must be ruled out.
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
  // Both sides are sorted because order doesn't matter here. The two hearts differ by a variation
  // selector and stay separate.
  expect(shown.sort()).toEqual(['👍', '❤️', '❤', '👩🏽‍🚀'].sort());
});
