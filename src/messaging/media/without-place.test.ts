import { expect, test } from 'vitest';
import { fileSystem } from '@/platform/disk/file-system';
import { copyWithoutPlace } from './without-place';

const letters = (text: string) => Buffer.from(text, 'latin1');
const numbers = (...values: number[]) => Buffer.concat(values.map((value) => Buffer.from([value >> 24, value >> 16, value >> 8, value])));
const box = (type: string, ...content: (Buffer | string)[]) => {
  const inside = Buffer.concat(content.map((piece) => Buffer.from(piece as string, 'latin1')));
  return Buffer.concat([numbers(inside.length + 8), letters(type), inside]);
};
const fixed = (degrees: number) => numbers(Math.floor(degrees * 65536));

const XMP = '\xbe\x7a\xcf\xcb\x97\xa9\x42\xe8\x9c\x71\x99\x94\x91\xe3\xaf\xac';
const ROUND = '\xff\xcc\x82\x63\xf8\x55\x4a\x93\x88\x14\x58\x7a\x02\x52\x1f\xdd';
const PICTURE = 'picture.'.repeat(40);
/** Before it stand the film's kind and a head. */
const START = 24;

/** A track with two chunks of two samples each. */
const track = (id: number, handler: string, sample: number, chunks: number[], ...more: Buffer[]) =>
  box(
    'trak',
    box('tkhd', numbers(0, 0, 0, id)),
    box(
      'mdia',
      box('hdlr', numbers(0, 0), handler, numbers(0, 0, 0)),
      box(
        'minf',
        box(
          'stbl',
          box('stsc', numbers(0, 1, 1, 2, 1)),
          box('stsz', numbers(0, 0, chunks.length * 2, ...chunks.flatMap(() => [sample, sample]))),
          box('stco', numbers(0, chunks.length, ...chunks)),
        ),
      ),
    ),
    ...more,
  );
const key = (name: string) => box('mdta', name);
const value = (number: number, text: string) =>
  Buffer.concat([numbers(24 + text.length), numbers(number), box('data', numbers(1, 0), text)]);
const notes = (brand: string) => [
  box('ftyp', brand, numbers(0)),
  box('mdat', PICTURE),
  box(
    'moov',
    box('mvhd', numbers(0)),
    track(1, 'vide', 8, [START, START + 16], box('uuid', ROUND, 'ProjectionType'), box('uuid', XMP, 'Zurich')),
    box(
      'udta',
      box('\xa9nam', 'At the lake'),
      box('loci', numbers(0), '\x15\xc7Zurich\0\0', fixed(8.5417), fixed(47.3769), fixed(408), 'earth\0\0'),
      box('GPMF', 'GPS5', numbers(473769000)),
      box('meta', numbers(0), box('hdlr', numbers(0, 0), 'mdir'), box('ilst', box('\xa9xyz', box('data', numbers(1, 0), '47.3769')))),
    ),
    box(
      'meta',
      box('hdlr', numbers(0, 0), 'mdta'),
      box('keys', numbers(0, 2), key('com.apple.quicktime.make'), key('com.apple.quicktime.location.name')),
      box('ilst', value(1, 'Apple'), value(2, 'Zurich')),
      box('xml ', '<Item name="Latitude" value="47:22:36"/>'),
    ),
    box('uuid', XMP, 'Zurich'),
  ),
  box('uuid', XMP, '<x exif:GPSLatitude="47,22.6N"/>'),
  box('skip', 'Zurich'),
  Buffer.concat([numbers(3), letters('a trailer from Zurich')]),
];

const LOG = '@47.3769,8.5417;';
const SUBTITLE = 'GPS(8.5417, 47.3769)';
/** Pictures and two tracks of words between them; the second one is what people read. */
const beside = (handler: string, log: string) => {
  const film = letters(PICTURE + log.repeat(2) + PICTURE + log.repeat(2) + 'Hello,you'.padEnd(18));
  const [first, second] = [START + PICTURE.length, START + PICTURE.length * 2 + log.length * 2];
  const words = track(3, 'sbtl', 9, [second + log.length * 2]);
  const tracks = [
    track(1, 'vide', PICTURE.length / 2, [START, first + log.length * 2]),
    track(2, handler, log.length, [first, second]),
    words,
  ];
  return [box('ftyp', 'isom', numbers(0)), box('mdat', film), box('moov', ...tracks)];
};
const live = () => {
  const pieces = (at: number) => box('traf', box('tfhd', numbers(0x20010, 2, LOG.length)), box('trun', numbers(1, 2, at)));
  const fragment = box('moof', pieces(pieces(0).length + 16));
  const tracks = [track(1, 'vide', 0, []), track(2, 'meta', 0, [])];
  return [box('ftyp', 'isom', numbers(0)), box('moov', ...tracks), fragment, box('mdat', LOG, LOG, PICTURE)];
};

const part = (id: string, ...content: (Buffer | string)[]) => {
  const inside = Buffer.concat(content.map((piece) => Buffer.from(piece as string, 'latin1')));
  return Buffer.concat([Buffer.from(id, 'hex'), numbers(0x10000000 + inside.length), inside]);
};
const tag = (name: string, text: string) => part('7373', part('67c8', part('45a3', name), part('4487', text)));
const matroska = () => [
  part('1a45dfa3', 'matroska'),
  Buffer.from('1853806701ffffffffffffff', 'hex'),
  part('1f43b675', PICTURE),
  part('1254c367', tag('TITLE', 'At the lake'), tag('LOCATION', '+47.3769+008.5417/'), tag('GPS_NAME', 'Zurich')),
];

async function send(content: Buffer) {
  const [from, to] = ['chosen', 'to send'].map((name) => `${fileSystem.folders.temporary}/${name}`) as [string, string];
  const source = await fileSystem.create(from);
  await source.write(new Uint8Array(content));
  await source.close();
  await copyWithoutPlace(from, to);
  const file = await fileSystem.open(to);
  const sent = Buffer.from(await file.read(file.size));
  await file.close();
  return sent;
}

const SECRETS = ['Zurich', '47.37', '47:22', '47,22', '8.5417', fixed(47.3769), numbers(473769000)];

test.each([
  ['what cameras note about a whole film', notes('mp42'), [PICTURE, 'At the lake', 'Apple', 'ProjectionType']],
  ['the same in a film of an older kind', notes('mp42').slice(1), [PICTURE, 'At the lake']],
  ['a log that runs beside the pictures', beside('meta', LOG), [PICTURE, 'Hello,you']],
  ['a log that is written as subtitles', beside('text', SUBTITLE), [PICTURE, 'Hello,you']],
  ['a log in a film that was written while it was recorded', live(), [PICTURE]],
  ['what tools take over into a film of another kind', matroska(), [PICTURE, 'TITLE', 'At the lake']],
])('a video is sent without %s', async (_, parts, kept) => {
  const film = Buffer.concat(parts);
  const sent = await send(film);

  expect(sent).toHaveLength(film.length);
  const has = (bytes: Buffer) => SECRETS.filter((secret) => bytes.includes(secret));
  expect(has(film)).not.toEqual([]);
  expect(has(sent)).toEqual([]);
  for (const text of kept) expect(sent.includes(text), text).toBe(true);
  expect(sent.toString('latin1').split(PICTURE)).toHaveLength(film.toString('latin1').split(PICTURE).length);
});

test.each([
  ['a text', letters('The free world has room for GPS notes.')],
  ['a table', letters('\n1; skip; 47.3769')],
  ['what is built like a film and is none', Buffer.concat([box('ftyp', 'jxl ', numbers(0)), box('jxlc', 'a drawing'), box('uuid', XMP)])],
])('%s is sent as it is', async (_, content) => {
  expect((await send(content)).equals(content)).toBe(true);
});

test.each([
  ['tracks claim billions of samples each', [START], 0],
  ['whole content lies in each of a hundred thousand places', Array<number>(100_000).fill(START), 4_000_000],
])(
  'a film whose %s holds nobody up',
  async (_, chunks, more) => {
    const most = 0xffffffff;
    const places = box('stco', numbers(0, chunks.length, ...chunks));
    const each = Math.floor(most / chunks.length);
    const table = box('stbl', box('stsc', numbers(0, 1, 1, each, 1)), box('stsz', numbers(0, 1, most)), places);
    const log = box('trak', box('tkhd', numbers(0, 0, 0, 2)), box('mdia', box('hdlr', numbers(0, 0), 'meta'), box('minf', table)));
    const film = Buffer.concat([
      box('ftyp', 'isom', numbers(0)),
      box('mdat', LOG, Buffer.alloc(more)),
      box('moov', box('mvhd', numbers(0)), ...Array<Buffer>(more ? 1 : 50).fill(log)),
    ]);
    expect((await send(film)).includes('47.3769')).toBe(false);
  },
  20_000,
);
