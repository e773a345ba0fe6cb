/*
 * Checks how two lists of messages become one: the order of the result, which of two copies with
 * one id is kept, and what happens to entries that aren't messages. The tables build their
 * messages through one small factory, so that a row names just the fields it is about.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { ChatMessage } from './chat-message';
import { mergeMessages } from './merge-messages';

/**
 * Stops before the last digit of the seconds, so `second` has to be 0 to 9.
 */
const T = '2026-01-01T00:00:0';
const message = (id: string, second = 0, more: Partial<ChatMessage> = {}) =>
  ({ id, senderId: 's', conversationId: 'c', createdAt: `${T}${second}.000Z`, ...more }) as ChatMessage;
/**
 * Empty objects do, since the merge compares how many receipts there are and not what they say.
 */
const receipts = (count: number) => Array.from({ length: count }, () => ({})) as ChatMessage['readReceipts'];

afterEach(() => vi.restoreAllMocks());

// In the third row 01:00 at +01:00 is the same instant as 00:00Z, so the ids decide and b stands
// before a.
it.each([
  ['newest first, whatever came first', [message('a', 1), message('b', 2)], [message('c', 3), message('d', 0)], 'c b a d'],
  ['equal times by id', [message('b'), message('c')], [message('a')], 'c b a'],
  [
    'the same moment in other words',
    [message('a', 0, { createdAt: '2026-01-01T01:00:00+01:00' }), message('b')],
    [message('c', 1)],
    'c b a',
  ],
  ['a time without milliseconds', [message('a', 0, { createdAt: `${T}0Z` })], [message('b', 0, { createdAt: `${T}0.500Z` })], 'b a'],
])('orders %s', (_, held, incoming, order) => {
  expect(
    mergeMessages(held, incoming)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(order);
});

// In the last row the held copy has no time of change, which counts as 0, and then no later time
// can replace it.
it.each([
  ['more receipts win over a later time', { readReceipts: receipts(2) }, { readReceipts: receipts(1), statusUpdatedAt: `${T}9Z` }, 'held'],
  ['new receipts win', { statusUpdatedAt: `${T}9Z` }, { readReceipts: receipts(1) }, 'incoming'],
  ['a later status wins', { statusUpdatedAt: `${T}1.000Z` }, { statusUpdatedAt: `${T}1.001Z` }, 'incoming'],
  [
    'an edit wins, though the status is as old',
    { statusUpdatedAt: `${T}1Z` },
    { statusUpdatedAt: `${T}1Z`, updatedAt: `${T}5Z` },
    'incoming',
  ],
  ['the same time changes nothing', { updatedAt: `${T}1Z` }, { updatedAt: `${T}1Z` }, 'held'],
  ['no time changes nothing', {}, { updatedAt: `${T}1Z` }, 'held'],
])('of two copies, %s', (_, held, incoming, winner) => {
  const copies = { held: message('a', 0, held), incoming: message('a', 0, incoming) };
  const [kept, ...others] = mergeMessages([copies.held], [copies.incoming]);
  expect(others).toEqual([]);
  // Compares identity: the merge keeps one of the two objects as it is and doesn't blend their
  // fields.
  expect(kept).toBe(copies[winner as keyof typeof copies]);
});

it('leaves out what is no message, with a warning', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const broken = [null, {}, { ...message('a'), senderId: 7 }] as never[];
  expect(mergeMessages([...broken, message('b')], broken).map(({ id }) => id)).toEqual(['b']);
  // Three broken entries in each of the two lists make six warnings.
  expect(warn).toHaveBeenCalledTimes(6);
});
