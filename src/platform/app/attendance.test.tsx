/*
 * Checks in a browser that a page reached by navigation counts as attended from the first deed on.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { attendance } from './attendance';

test('a page that a link has opened knows of nobody until somebody does something there', async () => {
  let arrivals = 0;
  attendance.onArrival(() => arrivals++);
  expect(attendance.isHere()).toBe(false);
  // A click brings `pointerdown` as well as `click`, and a key follows; the count stays at one
  // because the first event removes the handlers for all of them.
  await userEvent.click(document.body);
  await userEvent.keyboard('a');
  expect([attendance.isHere(), arrivals]).toEqual([true, 1]);
});
