/*
 * Checks placeMenu in two ways: exact distances for chosen triggers, then a sweep of triggers
 * across three windows and all placements that tests only the bounds. The sweep takes the menu at
 * its greatest width and height, so a smaller menu fits as well.
 */
import { expect, test } from 'vitest';
import { type Placement, placeMenu, type Rect } from './menu-place';

const phone = { width: 390, height: 780, top: 40, bottom: 20 };
const place = (trigger: Rect, placement: Placement = 'auto', room = phone, height = 200) =>
  placeMenu(trigger, room, height, 150, 250, placement);

test('a menu opens below its trigger, and above it where there is more room', () => {
  // The top is 100 + 40 + 12 = 152, the trigger's lower edge plus the gap.
  expect(place({ x: 20, y: 100, width: 100, height: 40 })).toMatchObject({ left: 20, top: 152, transformOrigin: 'top left' });
  expect(place({ x: 20, y: 700, width: 100, height: 40 })).toMatchObject({ left: 20, bottom: 92, transformOrigin: 'bottom left' });
  // There is room below for two entries, but not for five.
  expect(place({ x: 20, y: 590, width: 100, height: 40 }, 'auto', phone, 90)).toMatchObject({ top: 642 });
  // 102 are free below: enough for a height of 90, too little for 220.
  expect(place({ x: 20, y: 590, width: 100, height: 40 }, 'auto', phone, 220)).toMatchObject({ bottom: 202 });
  expect(place({ x: 20, y: 400, width: 100, height: 40 }, 'top-left')).toMatchObject({ bottom: 392 });
  // Above the trigger 60 - 12 - 16 - 40 leaves -8, so even an explicit top placement turns
  // downwards.
  expect(place({ x: 20, y: 60, width: 100, height: 40 }, 'top-left')).toMatchObject({ top: 112 });
  expect(place({ x: 334, y: 100, width: 40, height: 40 }, 'bottom-right')).toMatchObject({ right: 16, transformOrigin: 'top right' });
});

test('a menu stays in the window and off its trigger, wherever the trigger stands and however small the window is', () => {
  for (const room of [phone, { width: 280, height: 320, top: 0, bottom: 0 }, { width: 1280, height: 500, top: 0, bottom: 0 }])
    for (const placement of ['auto', 'bottom-left', 'bottom-right', 'top-left', 'top-right'] as const)
      for (let x = 0; x <= room.width - 40; x += 40)
        for (let y = room.top; y <= room.height - 40; y += 40) {
          const { left, right, top, bottom, maxWidth, minWidth, maxHeight } = place({ x, y, width: 40, height: 40 }, placement, room);
          expect(minWidth).toBeLessThanOrEqual(maxWidth);
          // A menu held by its right side has no left, so its left edge is worked out from the
          // greatest width.
          const from = left ?? room.width - (right ?? 0) - maxWidth;
          expect(from).toBeGreaterThanOrEqual(0);
          expect(from + maxWidth).toBeLessThanOrEqual(room.width);
          const upper = top ?? room.height - (bottom ?? 0) - maxHeight;
          expect(upper).toBeGreaterThanOrEqual(room.top);
          expect(upper + maxHeight).toBeLessThanOrEqual(room.height);
          // Wholly below the trigger or wholly above it.
          expect(upper >= y + 40 || upper + maxHeight <= y).toBe(true);
          // The tightest case is the window 320 high: with the trigger at y 120, 92 are free above
          // and 132 below.
          expect(maxHeight).toBeGreaterThan(100);
        }
});
