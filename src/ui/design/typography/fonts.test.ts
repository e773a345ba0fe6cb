/*
 * Reads the character tables straight from the bytes of the eight font files and checks that icons
 * and letters have drawings. The file's ending picks one of two readers, each of which returns a
 * view that starts at the table, and readCharacters decodes both alike. The last test needs no
 * font: it pins the lookup of icons by name.
 */
import { readFileSync } from 'node:fs';
import { brotliDecompressSync } from 'node:zlib';
import { describe, expect, test } from 'vitest';
import drawn from '../../../../scripts/build-fonts.icons.json';
import { GLYPHS, type GlyphName, getGlyphChar, getGlyphInfo } from '../icons/glyphs';

/**
 * A Buffer may be a slice of a larger block, as the subarrays below are, so its offset has to come
 * along.
 */
const viewOf = (bytes: Buffer) => new DataView(bytes.buffer, bytes.byteOffset, bytes.length);

/** The table "cmap" of a font as phones load it. */
function plainTable(bytes: Buffer): DataView {
  const font = viewOf(bytes);
  const tables = Array.from({ length: font.getUint16(4) }, (_, at) => 12 + at * 16);
  const entry = tables.find((at) => bytes.toString('latin1', at, at + 4) === 'cmap') ?? 0;
  return viewOf(bytes.subarray(font.getUint32(entry + 8)));
}

/** The same of one that is packed for browsers. Its tables lie one after the other in one compressed piece. */
function packedTable(bytes: Buffer): DataView {
  const [CMAP, GLYF, LOCA, OTHER] = [0, 10, 11, 63];
  let at = 48;
  // Seven bits a byte, highest first, and a set top bit means that another byte follows: 0x81 0x00
  // gives 128.
  const number = () => {
    let value = 0;
    for (let byte = 0x80; byte & 0x80; ) {
      byte = bytes[at++] ?? 0;
      value = value * 128 + (byte & 0x7f);
    }
    return value;
  };
  let start = 0;
  let cmap = 0;
  for (let left = bytes.readUInt16BE(12); left > 0; left--) {
    const flags = bytes[at++] ?? 0;
    const [name, version] = [flags & 0x3f, flags >> 6];
    if (name === OTHER) at += 4;
    const size = number();
    if (name === CMAP) cmap = start;
    // A transformed table lists a second length, the one it takes up in the stream. It must be
    // read even for tables of no interest, or the positions of all that follows would go astray.
    const isChanged = name === GLYF || name === LOCA ? version !== 3 : version !== 0;
    start += isChanged ? number() : size;
  }
  return viewOf(brotliDecompressSync(bytes.subarray(at, at + bytes.readUInt32BE(20))).subarray(cmap));
}

/** The font's own table from characters to drawings (its form for the basic plane). */
function readCharacters(file: string): Map<number, number> {
  const font = (file.endsWith('.woff2') ? packedTable : plainTable)(readFileSync(file));
  const offsets = Array.from({ length: font.getUint16(2) }, (_, at) => font.getUint32(8 + at * 8));
  const table = offsets.find((at) => font.getUint16(at) === 4) ?? 0;
  const segments = font.getUint16(table + 6) / 2;
  const glyphs = new Map<number, number>();
  for (let segment = 0; segment < segments; segment++) {
    // Two spare bytes follow the list of last codes, hence the extra 2: with three segments, the
    // first one's last code is at 14 and its first code at 22.
    const field = (part: number) => table + 14 + (part * segments + segment) * 2 + (part > 0 ? 2 : 0);
    const [last, first, delta, range] = [0, 1, 2, 3].map((part) => font.getUint16(field(part))) as [number, number, number, number];
    for (let code = first; code <= last && code < 0xffff; code++) {
      // A range other than 0 counts in bytes from the place where it is itself stored.
      const glyph = range === 0 ? code : font.getUint16(field(3) + range + (code - first) * 2);
      if (glyph !== 0) glyphs.set(code, (glyph + delta) & 0xffff);
    }
  }
  return glyphs;
}

const FILES = ['Regular', 'Medium', 'Bold', 'Italic'].flatMap((face) => ['ttf', 'woff2'].map((form) => `Quelt-${face}.${form}`));

describe.each(FILES)('%s', (file) => {
  const characters = readCharacters(`assets/fonts/${file}`);

  test('has every icon, and a drawing of its own for each that screens show', () => {
    const glyphs = Object.values(GLYPHS);
    expect(glyphs.filter(({ unicode }) => !characters.has(unicode)).map(({ name }) => name)).toEqual([]);
    // An icon with the same glyph number as this one counts as not drawn.
    const placeholder = characters.get(GLYPHS['share-alt'].unicode);
    expect(Object.keys(drawn).filter((name) => characters.get(GLYPHS[name as GlyphName].unicode) === placeholder)).toEqual([]);
  });

  test('has the letters that people write', () => {
    expect([...'Aé ñßŁğ Ελλάδα Привіт Tiếng Việt “…” €₹₺ →'].filter((one) => !characters.has(one.charCodeAt(0)))).toEqual([]);
  });
});

test('icon names lead to the code points that the fonts were drawn for', () => {
  const places = {
    'share-alt': 0xea01,
    person: 0xea4c,
    'quelt-fill': 0xea93,
    'plus.1': 0xeb3f,
    Phone: 0xebda,
    'checklist-unchecked': 0xecee,
  };
  for (const [name, unicode] of Object.entries(places)) {
    const char = String.fromCharCode(unicode);
    expect(getGlyphInfo(name)).toEqual({ name, unicode, unicodeHex: `U+${unicode.toString(16).toUpperCase()}`, char });
    expect(getGlyphChar(name)).toBe(char);
  }
  // Names are case-sensitive, and one that plain objects inherit is no icon.
  expect(['phone', '', 'constructor'].map(getGlyphChar)).toEqual([null, null, null]);
});
