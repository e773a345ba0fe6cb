/*
 * Checks the order, the status text and the membership of one mixed list.
 */
import { expect, it } from 'vitest';
import type { ChatParticipant } from '@/chat/chat-message';
import { isMember, sortMembers, statusText } from './members';

const person = (userId: string, status: string | null, contact?: string) =>
  ({ userId, userAlias: userId, status, contact: contact && { alias: contact } }) as unknown as ChatParticipant;

it('lists the person first, then those who wait, members and those who left, each by the name that the person knows', () => {
  const people = [
    person('Zoë', 'left'),
    person('Ivo', null),
    person('Bea', 'active', 'Sister'),
    person('Udo', 'pending'),
    person('Émile', 'active'),
    person('Me', 'pending'),
    person('Ada', 'deleted'),
    person('Fritz', 'active'),
  ];
  const listed = sortMembers(people, 'Me').map((one) => [one.userId, statusText(one), isMember(one)]);
  // "pending" ranks 0 and "active" 1. For "left", "deleted" and null `indexOf` gives -1, which
  // `>>> 0` turns into 4294967295, so Ada, Ivo and Zoë share the last rank and go by name. Bea
  // sorts as "Sister", after Fritz.
  expect(listed).toEqual([
    ['Me', 'Pending', true],
    ['Udo', 'Pending', true],
    ['Émile', 'Active', true],
    ['Fritz', 'Active', true],
    ['Bea', 'Active', true],
    ['Ada', 'Left', false],
    ['Ivo', '', true],
    ['Zoë', 'Left', false],
  ]);
});
