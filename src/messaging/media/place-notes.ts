import type { Bytes } from '@/platform/crypto/crypto.types';
import type { Change } from '@/platform/disk/file-system.types';

/** what a value of each type takes in a photo's notes */
const VALUE_SIZES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];
const GPS = 0x8825;

/** What notes about a place are called. */
export const NAMES_PLACE = /loca|gps|geo|latit|longit|altit|place|xyz|coord|city|country|address|6709/i;

export const text = (bytes: Bytes, at: number, length: number) => String.fromCharCode(...bytes.subarray(at, at + length));
const blank = (at: number, length: number, filling = 0): Change => ({ at, bytes: new Uint8Array(length).fill(filling) });

function* placesOf(bytes: Bytes, signs: string) {
  const [first = 0, ...others] = [...signs].map((sign) => sign.charCodeAt(0));
  for (let at = bytes.indexOf(first); at >= 0; at = bytes.indexOf(first, at + 1))
    if (others.every((code, place) => bytes[at + 1 + place] === code)) yield at;
}
const isDigit = (byte = 0) => byte >= 0x30 && byte <= 0x39;

/** The notes that a camera leaves begin like a TIFF file, and name the place in a list of its own. */
function inNotes(bytes: Bytes, start: number): Change[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const isLittle = bytes[start] === 0x49;
  const short = (at: number) => view.getUint16(start + at, isLittle);
  const long = (at: number) => view.getUint32(start + at, isLittle);
  const entries = (list: number) => Array.from({ length: Math.min(short(list), 500) }, (_, number) => list + 2 + number * 12);
  try {
    const pointer = entries(long(4)).find((entry) => short(entry) === GPS);
    if (!pointer) return [];
    const list = long(pointer + 8);
    const values = entries(list).flatMap((entry) => {
      const size = (VALUE_SIZES[short(entry + 2)] ?? 0) * long(entry + 4);
      return size > 4 && size < 1000 ? [blank(start + long(entry + 8), size)] : [];
    });
    return [...values, blank(start + list, 2 + entries(list).length * 12)].filter(
      ({ at, bytes: { length } }) => at + length <= bytes.length,
    );
  } catch {
    // Not the block that it looked like.
    return [];
  }
}

/** What in these bytes says where a photo or a video was taken, blanked. */
export function blanksFor(bytes: Bytes): Change[] {
  const found = ['II*\0', 'MM\0*'].flatMap((head) => [...placesOf(bytes, head)].flatMap((at) => inNotes(bytes, at)));
  const blankText = (at: number, pattern: RegExp) => {
    const [all, before = '', value = ''] = pattern.exec(text(bytes, at, 100)) ?? [];
    if (all) found.push(blank(at + before.length, value.length, 0x20));
  };
  for (const at of placesOf(bytes, 'GPSL')) blankText(at, /^(GPSL(?:atitude|ongitude)(?:="|>))([^"<]+)/);
  // Videos have it as "+47.3769+008.5417+408/".
  const position = /^()([+-]\d{2,6}(?:\.\d+)?[+-]\d{3,7}(?:\.\d+)?(?:[+-][\d.]+)?(?:CRS[\w-]+)?\/)/;
  for (const sign of ['+', '-']) for (const at of placesOf(bytes, sign)) if (isDigit(bytes[at + 1])) blankText(at, position);
  return found;
}
