import type { Bytes } from '@/platform/crypto/crypto.types';
import { fileSystem } from '@/platform/disk/file-system';
import type { Change, OnShare, OpenedFile } from '@/platform/disk/file-system.types';

/** No photo is larger; of a larger file only the beginning is looked at. */
const MOST = 1 << 26;
const PICTURE_BRAND = /^(hei|hev|mif1|msf1|avi[fs])/;
/** what a value of each type takes in a photo's notes */
const VALUE_SIZES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];
const GPS = 0x8825;

const text = (bytes: Bytes, at: number, length: number) => String.fromCharCode(...bytes.subarray(at, at + length));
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
function blanksFor(bytes: Bytes): Change[] {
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

/** The parts of a film but for its pictures and sounds, which are most of it. */
async function inFilm(file: OpenedFile, begun: Bytes): Promise<Change[]> {
  const found: Change[] = [];
  let at = 0;
  let head = begun;
  while (head.length === 16) {
    const view = new DataView(head.buffer, head.byteOffset);
    const short = view.getUint32(0);
    const size = short === 1 ? Number(view.getBigUint64(8)) : short || file.size - at;
    if (size < 8) break;
    if (text(head, 4, 4) !== 'mdat' && size <= MOST) {
      await file.seek(at);
      for (const change of blanksFor(await file.read(size))) found.push({ ...change, at: at + change.at });
    }
    at += size;
    await file.seek(at);
    head = at < file.size ? await file.read(16) : new Uint8Array();
  }
  return found;
}

async function placesIn(path: string): Promise<Change[]> {
  const file = await fileSystem.open(path);
  try {
    const head = await file.read(16);
    const beginning = text(head, 0, 12);
    if (beginning.slice(4, 8) === 'ftyp' && !PICTURE_BRAND.test(beginning.slice(8))) return await inFilm(file, head);
    if (!/^(....ftyp|\xff\xd8\xff|\x89PNG|RIFF....WEBP|II\*\0|MM\0\*)/s.test(beginning)) return [];
    await file.seek(0);
    return blanksFor(await file.read(Math.min(MOST, file.size)));
  } finally {
    await file.close();
  }
}

/** Copies a file that is to be sent. A photo's or a video's copy doesn't say where it was taken; any other is the same to the byte. */
export const copyWithoutPlace = async (from: string, to: string, onProgress?: OnShare) =>
  fileSystem.copy(from, to, onProgress, await placesIn(from));
