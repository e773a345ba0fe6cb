/*
 * Checks which choice in the mute menu is marked for the time that is left, with the clock held
 * still.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { clock } from '@/platform/basics/clock';
import { getCurrentMuteOption } from './mute';

afterEach(() => vi.restoreAllMocks());

it('marks the choice that covers the time left, and none once it has run out', () => {
  const now = Date.parse('2026-05-01T10:00:00Z');
  vi.spyOn(clock, 'now').mockReturnValue(now);
  const left = (minutes: number) => getCurrentMuteOption({ isMuted: true, mutedUntil: new Date(now + minutes * 60_000).toISOString() });
  // The minutes lie on both sides of each limit: 20 still belongs to the first band, 21 to the
  // next.
  const table = [-1, 0, 20, 21, 70, 71, 240, 600, 1500, 1501].map((minutes) => [minutes, left(minutes)]);
  expect(table).toEqual([
    [-1, null],
    [0, null],
    [20, '15min'],
    [21, '1hour'],
    [70, '1hour'],
    [71, '3hours'],
    [240, '3hours'],
    [600, '8hours'],
    [1500, '24hours'],
    [1501, 'until_manual'],
  ]);
  expect(getCurrentMuteOption({ isMuted: true, mutedUntil: null })).toBe('until_manual');
  // A time that can't be read gives NaN, which is neither past nor within a band, so the mute
  // counts as open-ended.
  expect(getCurrentMuteOption({ isMuted: true, mutedUntil: 'soon' })).toBe('until_manual');
  expect([undefined, { isMuted: false, mutedUntil: null }].map(getCurrentMuteOption)).toEqual([null, null]);
});
