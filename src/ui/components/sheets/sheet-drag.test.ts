import { expect, test } from 'vitest';
import { settle } from './sheet-drag';

test.each([
  [-601, 300, 700],
  [-600, 56, 400],
  [400, 56, 400],
  [500, 400, 400],
  [500, 399, null],
  [600, 700, null],
])('released at %i points a second and a height of %i, a sheet of 400 goes to %s', (velocity, height, next) => {
  expect(settle({ velocity, height, initial: 400, highest: 700 })).toBe(next);
});
