import { expect, test, vi } from 'vitest';
import { clock } from '@/platform/clock';
import { isEditable } from './editing';

test.each([
  ['a moment before the limit', 899_999, {}, true],
  ['at the limit', 900_000, {}, false],
  ["somebody else's", 0, { senderId: 'jonas' }, false],
  ['a deleted one', 0, { deletedAt: '2026-01-01T00:00:00.000Z' }, false],
])('%s can be corrected or not', (_, age, more, expected) => {
  const createdAt = '2026-01-01T00:00:00.000Z';
  vi.spyOn(clock, 'now').mockReturnValue(Date.parse(createdAt) + age);
  expect(isEditable({ id: 'm', senderId: 'me', createdAt, deletedAt: null, ...more }, 'me')).toBe(expected);
});
