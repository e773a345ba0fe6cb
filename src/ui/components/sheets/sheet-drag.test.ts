/*
 * Runs both rules for a released sheet through one table of velocities and heights.
 */
import { expect, test } from 'vitest';
import { settle, settleNear } from './sheet-drag';

// With 600 and 700, settleNear aims at 700 - 600 / 5 = 580, nearer to 700 than to 400.
test.each([
  [-601, 300, 700, 400],
  [-600, 56, 400, 400],
  [400, 56, 400, null],
  [500, 400, 400, 400],
  [500, 399, null, 400],
  [600, 700, null, 700],
  [0, 590, 400, 700],
  [2000, 700, null, 400],
])(
  'released at %i points a second and a height of %i, a sheet of 400 goes to %s, one that stays near to %s',
  (velocity, height, next, near) => {
    const release = { velocity, height, heights: [400, 700] };
    expect(settle(release)).toBe(next);
    expect(settleNear(release)).toBe(near);
  },
);
