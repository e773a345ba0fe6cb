/*
 * Takes files through picking, storing and sending, and reads the stored copies back to see what
 * became of them. The helpers write sources into the temporary folder and build just enough of a
 * photo or film for the code to recognise. Each case hands such a source to `pickedAsset`,
 * `pickedDocument` or the service, at times to one after the other, as when a picked item is sent
 * later. Where the outcome hangs on what the device can draw, `pictures` is replaced by spies,
 * which the hook before each test takes away again.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { pathOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { pictures } from '@/platform/media/pictures';
import { FilenameGenerationService } from './filename-generation';
import { type PickedFile, pickedAsset, pickedDocument } from './media-picking';
import { MediaProcessingService } from './media-processing';

const { temporary } = fileSystem.folders;

async function write(name: string, content: string | Uint8Array<ArrayBuffer>) {
  const file = await fileSystem.create(`${temporary}/${name}`);
  await file.write(typeof content === 'string' ? new TextEncoder().encode(content) : content);
  await file.close();
  return `${temporary}/${name}`;
}
async function read(address: string) {
  const file = await fileSystem.open(pathOfFile(address));
  const content = new TextDecoder().decode(await file.read(file.size));
  await file.close();
  return content;
}
/**
 * A Buffer finds a whole run of bytes with `includes`, where a plain Uint8Array looks for a single
 * one.
 */
async function readBytes(address: string) {
  const file = await fileSystem.open(pathOfFile(address));
  const bytes = Buffer.from(await file.read(file.size));
  await file.close();
  return bytes;
}
/** One part of a film, as all of its kind are built; photos of newer phones are, too. */
const box = (type: string, ...content: (Buffer | string)[]) => {
  // Latin-1 makes one byte of each character, so `\xa9` and `\xc7` stay single bytes; UTF-8 would
  // make two of them.
  const inside = Buffer.concat(content.map((piece) => Buffer.from(piece as string, 'latin1')));
  const head = Buffer.alloc(8);
  // The size counts its own eight bytes of head: a content of 8 bytes gives 16.
  head.writeUInt32BE(inside.length + 8);
  head.write(type, 4, 'latin1');
  return Buffer.concat([head, inside]);
};
/** 47° 22' 36.77" North, as a camera notes it beside its own name. */
function heic() {
  // All offsets count from the start of these notes: a directory at 8 with entries at 10 and 22,
  // the one for the place at 38 with entries at 40 and 52, the latitude at 70 and the camera's
  // name at 100.
  const notes = Buffer.alloc(110);
  notes.write('MM\0*', 'latin1');
  notes.writeUInt32BE(8, 4);
  notes.writeUInt16BE(2, 8);
  // An entry takes twelve bytes. Its last four hold the value itself if it fits, as `N` does, or
  // else the offset where it lies, as 70 for the latitude.
  const entry = (at: number, ...[tag, type, count, value]: [number, number, number, number]) => {
    notes.writeUInt16BE(tag, at);
    notes.writeUInt16BE(type, at + 2);
    notes.writeUInt32BE(count, at + 4);
    notes.writeUInt32BE(value, at + 8);
  };
  entry(10, 0x10f, 2, 6, 100);
  entry(22, 0x8825, 4, 1, 38);
  notes.writeUInt16BE(2, 38);
  entry(40, 1, 2, 2, 0x4e000000);
  entry(52, 2, 5, 3, 70);
  // Three fractions, each a numerator and a denominator: 47/1 degrees, 22/1 minutes and 3677/100 =
  // 36.77 seconds.
  const latitude = [47, 1, 22, 1, 3677, 100];
  for (const [at, number] of latitude.entries()) notes.writeUInt32BE(number, 70 + at * 4);
  notes.write('Apple\0', 100, 'latin1');
  // The same latitude once more as text, in minutes alone: 22 + 36.77 / 60 = 22.6128.
  const xmp = '<x:xmpmeta exif:GPSLatitude="47,22.6128N" tiff:Make="Apple"/>';
  // The filler has `GPS` in it hundreds of times without telling a place, so blanking each mention
  // would change far more bytes than the test allows.
  const bytes = Buffer.concat([box('ftyp', 'heic\0\0\0\0'), box('mdat', Buffer.alloc(5000, 'picture*GPS+12'), 'Exif\0\0', notes, xmp)]);
  return { bytes, secrets: [notes.subarray(70, 94), Buffer.from('47,22')] };
}
/**
 * The place stands in two parts behind the pictures. In the first, `\x12` is the length of the
 * text after it, 18 characters.
 */
const film = () => ({
  bytes: Buffer.concat([
    box('ftyp', 'qt  \0\0\0\0'),
    box('mdat', Buffer.alloc(5000, 'pictures')),
    box('moov', box('udta', box('\xa9xyz', '\0\x12\x15\xc7+47.3769+008.5417/')), box('meta', '+47.3769+008.5417+408.123/', 'Apple')),
  ]),
  secrets: [Buffer.from('47.37'), Buffer.from('8.54')],
});
/** The beginning of a PNG of this size, which is all that Node looks at. */
const png = (width: number, height: number) => {
  const head = new Uint8Array(24);
  head.set([0x89, 0x50, 0x4e, 0x47]);
  // A DataView writes the highest byte first unless told otherwise, which is the order PNG has.
  new DataView(head.buffer).setUint32(16, width);
  new DataView(head.buffer).setUint32(20, height);
  return head;
};

beforeEach(() => {
  // This has to come before the console is silenced, as it would undo those spies too.
  vi.restoreAllMocks();
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

it.each([
  ['holiday.JPG', 'image/jpeg', /^IMG-20250131-[0-9a-f]{6}\w{2}\.jpg$/],
  ['README', 'text/plain', /^DOC-\d{8}-\w{8}\.txt$/],
  ['README', 'application/octet-stream', /\.bin$/],
  ['voice', 'audio/mp4', /^AUD-.*\.mp4$/],
  ['../../archive.tar.gz', 'application/gzip', /^DOC-\d{8}-\w{8}\.gz$/],
  ['x.a/b', 'IMAGE/PNG', /^DOC-.*\.png$/],
])('what is called %j is stored under a name of ours', (name, type, stored) => {
  // A second before midnight in UTC: a date taken in local time would be 1 February in zones ahead
  // of it.
  vi.spyOn(clock, 'iso').mockReturnValue('2025-01-31T23:59:59.000Z');
  expect(FilenameGenerationService.generateSenderFilename('id', name, type)).toMatch(stored);
  expect(FilenameGenerationService.generateReceiverFilename({ id: 'id', name, type })).toMatch(
    /^...-20250131-[0-9a-f]{8}-[0-9a-f]{3}\w{1,4}\./,
  );
});

describe('what is picked', () => {
  it('stays whole when several are stored at once under one name, and when it is no picture after all', async () => {
    const texts = ['a', 'b', 'c'];
    const paths = await Promise.all(texts.map((text) => write(`report-${text}`, text)));
    // With one name for all, only the search for a free name, done in turn for each folder, keeps
    // the files from overwriting each other.
    vi.spyOn(FilenameGenerationService, 'generateSenderFilename').mockReturnValue('same.pdf');
    const stored = await Promise.all(paths.map((path) => MediaProcessingService.processPickedMedia(path, 'report.pdf', 'application/pdf')));
    // Which file gets which number is open, so the names are sorted; the contents below must still
    // match their own sources.
    expect(stored.map(({ stableFileName }) => stableFileName).sort()).toEqual(['same(1).pdf', 'same(2).pdf', 'same.pdf']);
    expect(await Promise.all(stored.map(({ filePath }) => read(filePath)))).toEqual(texts);

    // Shrinking fails on these three letters, so the source is stored as it is and keeps its type.
    const odd = await MediaProcessingService.processShareIntentDirect(await write('odd.heic', 'odd'), 'odd.heic', 'image/heic');
    expect([odd.mimeType, await read(odd.filePath)]).toEqual(['image/heic', 'odd']);
    expect((await fileSystem.list(temporary)).filter(({ name }) => name.startsWith('working'))).toEqual([]);
  });

  it.each([
    ['a photo that can’t be made smaller', 'IMG_1.HEIC', 'image/heic', () => heic()],
    ['a file whose type nobody knows', 'IMG_1.HEIC', undefined, () => heic()],
    ['a video', 'IMG_2.MOV', 'video/quicktime', () => film()],
  ])('%s doesn’t tell where it was taken, and is the same otherwise', async (_, name, type, make) => {
    // Without a smaller JPEG the photo itself is stored, and that is the copy which could still
    // tell the place.
    vi.spyOn(pictures, 'shrink').mockRejectedValue(new Error('This browser cannot read it.'));
    const { bytes, secrets } = make();
    const uri = await write('taken', bytes);
    for (const picked of [pickedAsset({ uri, fileName: name, type }), pickedDocument({ uri, name, type })]) {
      const item = await picked.take(() => {});
      const sent = await MediaProcessingService.processShareIntentDirect(item.url ?? '', item.name, item.type);
      const left = await readBytes(sent.filePath);
      expect(left).toHaveLength(bytes.length);
      // The first half of the pair proves that the source did hold the secret; otherwise its
      // absence afterwards would show nothing.
      for (const secret of secrets) expect([bytes.includes(secret), left.includes(secret)]).toEqual([true, false]);
      const changed = [...left].filter((byte, at) => byte !== bytes[at]).length;
      expect(changed).toBeGreaterThan(0);
      expect(changed).toBeLessThan(120);
    }
  });

  it('is a file with its own name when it is a photo that can’t be drawn here, and the person reads so', async () => {
    const toasts = vi.fn();
    const stop = events.on('toast', toasts);
    vi.spyOn(pictures, 'shrink').mockRejectedValue(new Error('This browser cannot read it.'));
    const uri = await write('IMG_1.HEIC', heic().bytes);
    for (const picked of [
      // Not every browser knows this type.
      pickedAsset({ uri, fileName: 'IMG_1.HEIC' }),
      pickedDocument({ uri, name: 'IMG_1.HEIC', type: 'image/heic' }),
    ])
      expect(await picked.take(() => {})).toMatchObject({ name: 'IMG_1.HEIC', type: 'application/octet-stream' });
    // Two picks, but one toast: only the asset's way emits it, while the document turns into a
    // file silently because it has no width.
    expect(toasts.mock.calls).toEqual([['“IMG_1.HEIC” can’t be shown here, so it is sent as a file.']]);
    stop();
  });

  it('becomes an attachment at once, with its size, and outlives the picker’s own copy', async () => {
    const uri = await write('picked.png', png(400, 300));
    const item = await pickedAsset({ uri, fileName: 'IMG.PNG' }).take(() => {});
    // From here on only the attachment's own copy can be read.
    await fileSystem.remove(uri);
    expect(item).toMatchObject({
      type: 'image/jpeg',
      size: 24,
      status: 'pending',
      metadata: { width: 400, height: 300, isProcessed: false },
    });
    expect(item?.name).toBe(`${item?.id}.png`);
    const sent = await MediaProcessingService.processShareIntentDirect(String(item?.metadata?.originalUri), 'x.png', 'image/png');
    expect(sent).toMatchObject({ mimeType: 'image/jpeg', width: 400, height: 300, thumbnailPath: expect.stringContaining('file://') });
  });

  it('goes on moving when it is a GIF that does; one that stands still is a photo', async () => {
    const size = { width: 1, height: 1 };
    vi.spyOn(pictures, 'sizeOf').mockResolvedValue(size);
    // Whatever is shrunk reads `still`, so the content tells whether a file was stored untouched
    // or made anew.
    vi.spyOn(pictures, 'shrink').mockImplementation(async (_, to) => fileSystem.copy(await write('still', 'still'), to).then(() => size));
    const picture = ',\0\0\0\0\x01\0\x01\0\0\x02\x02L\x01\0';
    const gif = (...content: string[]) => `GIF89a\x01\0\x01\0\0\0\0${content.join('')};`;
    for (const [content, type, name, left] of [
      [gif(picture, picture), 'image/gif', 'wave.gif', gif(picture, picture)],
      [gif(picture), 'image/jpeg', 'wave.jpg', 'still'],
    ] as const) {
      const sent = await pickedDocument({ uri: await write('wave.gif', content), name: 'wave.gif', type: 'image/gif' }).take(() => {});
      // Two pictures make it move, so it is kept whole; with one it becomes a JPEG, and its name
      // follows.
      expect([sent.type, sent.name, await read(sent.url ?? '')]).toEqual([type, name, left]);
      expect(await read(String(sent.metadata?.thumbnailPath))).toBe('still');
    }
  });

  it('has a small picture beside it where views would read the whole photo, if it is large', async () => {
    pictures.areReadInFull = true;
    const previews = await Promise.all(
      [png(4000, 3000), png(400, 300)].map(async (content, number) => {
        const item = await pickedAsset({ uri: await write(`large-${number}.png`, content), fileName: 'IMG.PNG' }).take(() => {});
        return item.metadata?.thumbnailPath;
      }),
    ).finally(() => {
      // This is a plain field and no spy, so the hook before each test wouldn't reset it.
      pictures.areReadInFull = false;
    });
    expect(previews).toEqual([expect.stringContaining('/thumbnails/'), undefined]);
    expect(await fileSystem.sizeOf(pathOfFile(String(previews[0])))).toBeGreaterThan(0);
  });

  it('is refused when it is gone or over 500 MB, in words that help', async () => {
    const take = (file: PickedFile) => file.take(() => {});
    await expect(take(pickedDocument({ uri: `${temporary}/gone`, name: 'gone.txt' }))).rejects.toThrow('Failed to access file: gone.txt.');
    const asset = { uri: await write('large', 'x'), fileName: 'a.mp4', type: 'video/mp4' };
    // The limit is 500 × 1,048,576 = 524,288,000 bytes. One more is refused, though the message
    // rounds it to 500MB. The stated size is believed, so one written byte is enough.
    await expect(take(pickedAsset({ ...asset, fileSize: 524_288_001 }))).rejects.toThrow(
      'File size (500MB) exceeds the maximum limit of 500MB',
    );
    expect(await take(pickedAsset({ ...asset, fileSize: 524_288_000 }))).toMatchObject({ type: 'video/mp4' });
  });
});
