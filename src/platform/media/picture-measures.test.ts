/*
 * Builds the first bytes of pictures by hand and checks what is read from them: their measures,
 * and whether a GIF moves. Broken, cut and misleading headers must give undefined or false, and
 * never throw.
 */
import { expect, test } from 'vitest';
import { isMovingGif, measuresOf } from './picture-measures';

/**
 * Each letter becomes one byte by its code, so '\x89PNG' begins with 0x89.
 */
const bytes = (...parts: (string | number[])[]) =>
  Uint8Array.from(parts.flatMap((part) => (typeof part === 'string' ? [...part].map((letter) => letter.charCodeAt(0)) : part)));
/**
 * 0x3e80 is 16,000 with the high byte first, as PNG and JPEG have it; `EDIS` is the same for GIF
 * and WebP, which put the low byte first.
 */
const SIDE = [0x3e, 0x80];
const EDIS = [...SIDE].reverse();
/** a small picture within the large one, as cameras add it */
const SMALL = [0xff, 0xe1, 0, 13, 0xff, 0xd8, 0xff, 0xc0, 0, 11, 8, 0, 1, 0, 1];

test.each([
  ['PNG', bytes('\x89PNG\r\n\x1a\n', [0, 0, 0, 13], 'IHDR', [0, 0], SIDE, [0, 0], SIDE)],
  ['JPEG', bytes([0xff, 0xd8], SMALL, [0xff, 0xff, 0xc2, 0, 11, 8], SIDE, SIDE, [1])],
  ['GIF', bytes('GIF89a', EDIS, EDIS, [0, 0, 0], ',', [0, 0, 0, 0, 1, 0, 1, 0, 0])],
  [
    'GIF whose picture is larger than its screen',
    bytes('GIF89a', [1, 0, 1, 0, 0x80, 0, 0], [0, 0, 0, 1, 1, 1, 0x21, 0xf9, 1, 0, 0], ',', [0, 0, 0, 0], EDIS, EDIS, [0]),
  ],
  ['WebP', bytes('RIFF', [0, 0, 0, 0], 'WEBPVP8 ', [0, 0, 0, 0, 0, 0, 0, 0x9d, 1, 0x2a], EDIS, EDIS)],
  ['WebP without losses', bytes('RIFF', [0, 0, 0, 0], 'WEBPVP8L', [0, 0, 0, 0, 0x2f, 0x7f, 0xfe, 0x9f, 0x0f])],
  ['WebP of several parts', bytes('RIFF', [0, 0, 0, 0], 'WEBPVP8X', [10, 0, 0, 0, 0, 0, 0, 0, 0x7f, 0x3e, 0, 0x7f, 0x3e, 0, 0])],
])('a %s says how large it is before it is unpacked', (_kind, picture) => {
  expect(measuresOf(picture)).toEqual({ width: 16_000, height: 16_000 });
  // A header that is cut off must give nothing, not a wrong size or a RangeError.
  for (let length = 0; length < 20; length++) expect(measuresOf(picture.slice(0, length))).toBeUndefined();
});

test('a GIF moves when it has a second picture', () => {
  const notes = [0x21, 0xf9, 1, 0, 0];
  // The flags 0x80 announce a colour table of 3 * 2 = 6 bytes. After it come the code size 2, a
  // piece of 2 bytes and the closing 0, so the pieces begin 11 + 6 = 17 bytes after 0x2c.
  const picture = [...notes, 0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0x80, 1, 1, 1, 1, 1, 1, 2, 2, 0x4c, 1, 0];
  const gif = (...pictures: number[][]) => bytes('GIF89a', [1, 0, 1, 0, 0x80, 0, 0], [0, 0, 0, 1, 1, 1], ...pictures, ';');
  expect(isMovingGif(gif(picture, picture))).toBe(true);
  // Notes alone after the first picture are no second one, and a bare 'GIF89a' ends before its
  // flags can be read.
  for (const other of [gif(picture), gif(picture, notes), gif(), bytes('GIF89a'), bytes('no picture')])
    expect(isMovingGif(other)).toBe(false);
});

test('what is no picture has no measures', () => {
  // The padding makes the last one long enough for the search to begin, which the 'n' then ends,
  // since it isn't 0xff.
  for (const file of ['<svg width="1" height="1">', '', '\xff\xd8no frame'.padEnd(99)]) expect(measuresOf(bytes(file))).toBeUndefined();
});

test.each([0x00, 0x01, 0xd0, 0xd7])('a part without a length (%i) leads nobody past a JPEG’s true measures', (kind) => {
  const large = [0xff, 0xc0, 0, 11, 8, ...SIDE, ...SIDE, 1];
  const small = [0xff, 0xc0, 0, 11, 8, 0, 1, 0, 1, 1];
  // Room for the false header, which begins at 4 + 0xffc0 = 65,476.
  const picture = new Uint8Array(0xffff + 99);
  picture.set([0xff, 0xd8, 0xff, kind, ...large]);
  // Read as a length, the beginning of the true header leads here.
  picture.set(small, 4 + 0xffc0);
  // Nothing is the right answer: 1 by 1 would pass off a picture of 16,000 by 16,000 as tiny.
  expect(measuresOf(picture)).toBeUndefined();
});
