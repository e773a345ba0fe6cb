/*
 * Checks how the picker groups, filters and searches conversations, and that a pick is dropped
 * once its conversation is no longer offered. The conversations are partial objects cast to the
 * full type, with only the fields these cases need.
 */
import { expect, test } from 'vitest';
import type { ChatConversation } from '@/chat/chat-message';
import { pickerSections, stillOffered } from './picker-sections';

const me = { userId: 'me', status: 'active' };
/**
 * `more` is spread last, so a case can override any of the defaults.
 */
const group = (id: string, name: string, more: object = {}) =>
  ({ id, name, type: 'group', canSendMessages: true, participants: [me], ...more }) as ChatConversation;

test('conversations stand under their first sign, without those that nobody can write to', () => {
  const all = [
    group('1', 'beans'),
    group('2', 'Anna'),
    group('3', '4 friends'),
    group('4', 'Attic'),
    group('5', '', { participants: undefined }),
    group('6', 'Only admins write', { canSendMessages: false }),
    group('7', 'Left', { participants: [{ ...me, status: 'left' }] }),
    group('8', 'A stranger', { type: 'direct', participants: [{ ...me, status: 'pending' }] }),
    group('10', 'Blocked', { type: 'direct', participants: [me, { userId: 'them', contact: { isBlocked: true } }] }),
    group('9', 'Where it comes from'),
  ];
  // Flattens each section to its title followed by its ids, in order.
  const titles = (search: string) =>
    pickerSections(all, { userId: 'me', search, excludedId: '9' }).map(({ title, data }) => [title, ...data.map(({ id }) => id)]);
  // Sections are sorted by title, but ids 2 and 4 keep the order of the input.
  expect(titles('')).toEqual([
    ['4', '3'],
    ['A', '2', '4'],
    ['B', '1'],
  ]);
  // The space is trimmed and the case ignored, which leaves "Attic".
  expect(titles(' AT')).toEqual([['A', '4']]);
  // Picked before somebody was removed from it.
  const picked = ['7', '2'].map((id) => group(id, 'as it was'));
  // The picked copy of 7 is still active; the entry in `all` has left, and that one decides.
  expect(stillOffered(picked, all, { userId: 'me' }).map(({ id }) => id)).toEqual(['2']);
});
