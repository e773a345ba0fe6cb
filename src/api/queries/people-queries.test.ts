/*
 * Checks that readUser brings differently shaped answers to one form and refuses what has no
 * usable id.
 */
import { expect, it } from 'vitest';
import { readUser } from './people-queries';

/**
 * All three shapes must come to exactly this: unknown fields such as isOnline fall away, and so
 * does a last name that is null.
 */
const plain = { id: '7', alias: 'Ada', firstName: 'Ada', userAvatar: 'ada.png' };

it.each([
  ['by itself', { ...plain, isOnline: true }],
  ["in the database's names", { id: '7', alias: 'Ada', first_name: 'Ada', user_avatar: 'ada.png', last_name: null }],
  ['under "data"', { success: true, data: { ID: '7', Alias: 'Ada', first_name: 'Ada', userAvatar: 'ada.png' } }],
])('reads a person whose record comes %s', (_, answer) => expect(readUser(answer)).toEqual(plain));

it('reads a person who has no alias', () =>
  expect(readUser({ id: '7', alias: null, firstName: 'Ada' })).toEqual({ id: '7', alias: '', firstName: 'Ada' }));

it('takes nothing else for a person', () => {
  // The last one has an id, but as a number, and only texts are read.
  for (const answer of [null, 'Ada', {}, { data: null }, { id: 7, alias: 'Ada' }]) expect(() => readUser(answer)).toThrow();
});
