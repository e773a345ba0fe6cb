/*
 * Checks the arithmetic behind the media views: the shape of a grid, the places of its cells, the
 * kind of a file and the bars of a waveform. These are plain functions, so nothing is rendered.
 */
import { describe, expect, it } from 'vitest';
import { fileTypeOf } from '@/chat/file-types';
import { getGridDimensions, placeCells } from './media-layout';
import { placeBars } from './waveform-bars';

/**
 * Without a width and height the ratio is unknown, and the type decides between the square and the
 * wide default.
 */
const item = (width?: number, height?: number, type = 'image/jpeg') => ({ type, metadata: { width, height } });

// Four items of 4:1 are each held to 2, and their mean of 2 is then held to 1.3. The mixed case is
// (1 + 1 + 1 + 1.77) / 4 = 1.1925.
describe('a grid', () => {
  it.each([
    ['fewer than four are a square', [item(4000, 1000), item(4000, 1000)], 1],
    ['four wide ones', Array(4).fill(item(4000, 1000)), 1.3],
    ['four high ones', Array(4).fill(item(500, 2000)), 0.8],
    ['a video without a size is wide', [item(), item(), item(), item(0, 0, 'video/mp4')], 1.1925],
    ['only the first four count', [...Array(4).fill(item(100, 100)), item(4000, 1000)], 1],
  ])('%s', (_what, media, ratio) => expect(getGridDimensions(media).containerAspectRatio).toBeCloseTo(ratio));

  it.each([1, 2, 3, 4, 9])('of %i fills its place: gaps between the cells, curves outside', (count) => {
    const cells = placeCells(count, 300, 200);
    expect(cells).toHaveLength(Math.min(4, count));
    const area = cells.reduce((sum, { width, height }) => sum + width * height, 0);
    // The area lost to gaps of 4, by number of cells. Three cells lose the full upright gap, 4 ×
    // 200, and a level one across the right column only, which is 0.42 of the 296 left beside the
    // gap.
    const gaps = [0, 4 * 200, 4 * 200 + 4 * (0.42 * 296), 4 * 200 + 4 * 296][cells.length - 1] ?? 0;
    expect(area).toBeCloseTo(300 * 200 - gaps);
    for (const { left, top, width, height } of cells) expect(Math.max(left + width - 300, top + height - 200)).toBeLessThan(1e-6);
    // Radii of 0 are dropped. Each corner name must then occur once over all the cells, so no
    // inner corner is round.
    const curves = cells.flatMap((cell) => Object.entries(cell).filter(([name, value]) => name.endsWith('Radius') && value));
    expect(curves.map(([name]) => name).sort()).toEqual([
      'borderBottomLeftRadius',
      'borderBottomRightRadius',
      'borderTopLeftRadius',
      'borderTopRightRadius',
    ]);
  });
});

// A telling type outranks the ending, so photo.jpg sent as text/html is a document. The ending
// decides for application/octet-stream.
it.each([
  ['image/png', 'x', 'image'],
  ['application/octet-stream', 'photo.JPG', 'image'],
  ['text/html', 'photo.jpg', 'document'],
  ['application/pdf', 'a', 'pdf'],
  ['application/zip', 'a.tar.gz', 'archive'],
  ['', 'noname', 'unknown'],
])('a file of the type %j called %j is of the kind %j', (type, name, kind) => expect(fileTypeOf({ type, name })).toBe(kind));

it('a waveform spreads its samples over the width', () => {
  const bars = placeBars({ samples: [0, 1], width: 200, height: 50 });
  // 200 / (3 + 2) gives 40 bars, which take 40 × 3 + 39 × 2 = 198 and leave 1 on either side. A
  // sample of 0 still gets a bar as high as it is wide, 3, centred at (50 - 3) / 2 = 23.5.
  expect([bars.length, bars[0], bars.at(-1)?.height]).toEqual([40, { x: 1, y: 23.5, height: 3 }, 50]);
  expect(placeBars({ samples: [1, 1], width: 1, height: 9 })).toHaveLength(1);
});
