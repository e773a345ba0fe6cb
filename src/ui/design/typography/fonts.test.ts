import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import drawn from '../../../../scripts/build-fonts.icons.json';
import { GLYPHS, type GlyphName, getGlyphChar, getGlyphInfo } from '../icons/glyphs';

/** The font's own table from characters to drawings (its form for the basic plane). */
function readCharacters(file: string): Map<number, number> {
  const bytes = readFileSync(file);
  const font = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const tables = Array.from({ length: font.getUint16(4) }, (_, at) => 12 + at * 16);
  const cmap = font.getUint32((tables.find((at) => bytes.toString('latin1', at, at + 4) === 'cmap') ?? 0) + 8);
  const offsets = Array.from({ length: font.getUint16(cmap + 2) }, (_, at) => cmap + font.getUint32(cmap + 8 + at * 8));
  const table = offsets.find((at) => font.getUint16(at) === 4) ?? 0;
  const segments = font.getUint16(table + 6) / 2;
  const glyphs = new Map<number, number>();
  for (let segment = 0; segment < segments; segment++) {
    const field = (part: number) => table + 14 + (part * segments + segment) * 2 + (part > 0 ? 2 : 0);
    const [last, first, delta, range] = [0, 1, 2, 3].map((part) => font.getUint16(field(part))) as [number, number, number, number];
    for (let code = first; code <= last && code < 0xffff; code++) {
      const glyph = range === 0 ? code : font.getUint16(field(3) + range + (code - first) * 2);
      if (glyph !== 0) glyphs.set(code, (glyph + delta) & 0xffff);
    }
  }
  return glyphs;
}

describe.each(['Regular', 'Medium', 'Bold', 'Italic'])('Quelt-%s', (face) => {
  const characters = readCharacters(`assets/fonts/Quelt-${face}.ttf`);

  test('has every icon, and a drawing of its own for each that screens show', () => {
    const glyphs = Object.values(GLYPHS);
    expect(glyphs.filter(({ unicode }) => !characters.has(unicode)).map(({ name }) => name)).toEqual([]);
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
  expect(['phone', '', 'constructor'].map(getGlyphChar)).toEqual([null, null, null]);
});
