/*
 * Checks where placeLifted puts the bar and the menu around a message, and how far the message
 * moves for them. The inputs are the message's top, the heights of the three pieces and the room's
 * edges.
 */
import { expect, test } from 'vitest';
import { placeLifted } from './lifted-place';

const room = { top: 12, bottom: 748 };
const pieces = { bar: 48, message: 40, menu: 220 };

// The pieces stand 8 apart. At 530 the menu would end at 530 + 40 + 8 + 220 = 798, which is 50
// past the room's bottom, hence the shift of -50.
test.each([
  ['with room on both sides it stays', 300, pieces, { isCovered: false, isBeside: false, shift: 0, barTop: 244, menuTop: 348 }],
  ['near the top it makes room for the bar', 38, pieces, { isCovered: false, isBeside: false, shift: 30, barTop: 12, menuTop: 116 }],
  ['near the bottom it makes room for the menu', 530, pieces, { isCovered: false, isBeside: false, shift: -50, barTop: 424, menuTop: 528 }],
  ['without a bar it needs less', 38, { ...pieces, bar: 0 }, { isCovered: false, isBeside: false, shift: 0, barTop: 38, menuTop: 86 }],
  [
    'taller than the screen it stays, and both lie over it',
    -500,
    { ...pieces, message: 900 },
    { isCovered: true, isBeside: false, shift: 0, barTop: 12, menuTop: 408 },
  ],
  [
    'taller, and ending below the screen',
    300,
    { ...pieces, message: 900 },
    { isCovered: true, isBeside: false, shift: 0, barTop: 244, menuTop: 528 },
  ],
])('%s', (_, top, given, place) => expect(placeLifted(top, given, room)).toEqual(place));

test.each([
  ['above the menu', 360, false],
  ['beside it', 300, true],
])('on a phone on its side the bar covers no option: it stands %s', (_, height, isBeside) => {
  // At 360 the room is 316 high, enough for bar, gap and menu at 48 + 8 + 220 = 276. At 300 it is
  // only 256, so the bar moves beside the menu.
  const { barTop, menuTop, ...place } = placeLifted(240, pieces, { top: 12, bottom: height - 32 });
  expect(place.isBeside).toBe(isBeside);
  if (!isBeside) expect(barTop + pieces.bar).toBeLessThanOrEqual(menuTop);
});
