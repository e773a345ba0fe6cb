import type { PictureSize } from './pictures.types';

const text = (bytes: Uint8Array, at: number, length: number) => String.fromCharCode(...bytes.subarray(at, at + length));
const size = (width: number, height: number): PictureSize => ({ width, height });

/** The frame header comes after any number of other parts, among them whole small pictures. */
function measuresOfJpeg(view: DataView): PictureSize | undefined {
  for (let at = 2; at + 9 < view.byteLength; ) {
    if (view.getUint8(at) !== 0xff) return undefined;
    const kind = view.getUint8(at + 1);
    // Filling bytes stand alone.
    if (kind === 0xff) at += 1;
    // These have no length that could be skipped: one would lead past the frame header to a false one.
    else if (kind < 0xc0 || (kind >= 0xd0 && kind <= 0xd9)) return undefined;
    else if (kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind)) return size(view.getUint16(at + 7), view.getUint16(at + 5));
    else at += 2 + view.getUint16(at + 2);
  }
  return undefined;
}

const tableOfGif = (flags: number) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0);

/** Where the next picture of a GIF begins, after its notes; nothing when there is none. */
function nextInGif(view: DataView, from = 13 + tableOfGif(view.getUint8(10))): number | undefined {
  let at = from;
  while (view.getUint8(at) === 0x21) at = afterPieces(view, at + 2);
  return view.getUint8(at) === 0x2c ? at : undefined;
}

function afterPieces(view: DataView, from: number): number {
  let at = from;
  while (view.getUint8(at)) at += 1 + view.getUint8(at);
  return at + 1;
}

/** Whether these are the first bytes of a GIF with more than one picture. */
export function isMovingGif(bytes: Uint8Array): boolean {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  try {
    const first = text(bytes, 0, 4) === 'GIF8' ? nextInGif(view) : undefined;
    if (first === undefined) return false;
    return nextInGif(view, afterPieces(view, first + 11 + tableOfGif(view.getUint8(first + 9)))) !== undefined;
  } catch (failure) {
    if (!(failure instanceof RangeError)) throw failure;
    return false;
  }
}

/** The first picture may be larger than the screen that it is drawn on. */
function measuresOfGif(view: DataView): PictureSize | undefined {
  const at = nextInGif(view);
  if (at === undefined) return undefined;
  const reach = (place: number) => view.getUint16(at + place, true) + view.getUint16(at + place + 4, true);
  return size(Math.max(view.getUint16(6, true), reach(1)), Math.max(view.getUint16(8, true), reach(3)));
}

function measuresOfWebp(view: DataView, kind: string): PictureSize | undefined {
  const wide = (at: number) => 1 + (view.getUint32(at, true) & 0xffffff);
  if (kind === 'VP8X') return size(wide(24), wide(27));
  if (kind === 'VP8 ') return size(view.getUint16(26, true) & 0x3fff, view.getUint16(28, true) & 0x3fff);
  if (kind !== 'VP8L') return undefined;
  const bits = view.getUint32(21, true);
  return size(1 + (bits & 0x3fff), 1 + ((bits >>> 14) & 0x3fff));
}

/**
 * How large a picture is once it is unpacked, by its first bytes: a file of 30 KB can take a gigabyte. Nothing for other kinds than JPEG, PNG,
 * GIF and WebP, and for what is broken.
 */
export function measuresOf(bytes: Uint8Array): PictureSize | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  try {
    if (text(bytes, 0, 2) === '\xff\xd8') return measuresOfJpeg(view);
    if (text(bytes, 0, 4) === '\x89PNG' && text(bytes, 12, 4) === 'IHDR') return size(view.getUint32(16), view.getUint32(20));
    if (text(bytes, 0, 4) === 'GIF8') return measuresOfGif(view);
    if (text(bytes, 0, 4) === 'RIFF' && text(bytes, 8, 4) === 'WEBP') return measuresOfWebp(view, text(bytes, 12, 4));
  } catch (failure) {
    if (!(failure instanceof RangeError)) throw failure;
  }
  return undefined;
}
