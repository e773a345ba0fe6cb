import { beforeEach, describe, expect, it, vi } from 'vitest';
import { clock } from '@/platform/basics/clock';
import { pathOfFile } from '@/platform/files/file-address';
import { fileSystem } from '@/platform/files/file-system';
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
/** The beginning of a PNG of this size, which is all that Node looks at. */
const png = (width: number, height: number) => {
  const head = new Uint8Array(24);
  head.set([0x89, 0x50, 0x4e, 0x47]);
  new DataView(head.buffer).setUint32(16, width);
  new DataView(head.buffer).setUint32(20, height);
  return head;
};

beforeEach(() => {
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
    vi.spyOn(FilenameGenerationService, 'generateSenderFilename').mockReturnValue('same.pdf');
    const stored = await Promise.all(paths.map((path) => MediaProcessingService.processPickedMedia(path, 'report.pdf', 'application/pdf')));
    expect(stored.map(({ stableFileName }) => stableFileName).sort()).toEqual(['same(1).pdf', 'same(2).pdf', 'same.pdf']);
    expect(await Promise.all(stored.map(({ filePath }) => read(filePath)))).toEqual(texts);

    const odd = await MediaProcessingService.processShareIntentDirect(await write('odd.heic', 'odd'), 'odd.heic', 'image/heic');
    expect([odd.mimeType, await read(odd.filePath)]).toEqual(['image/heic', 'odd']);
    expect((await fileSystem.list(temporary)).filter(({ name }) => name.startsWith('working'))).toEqual([]);
  });

  it('becomes an attachment at once, with its size, and outlives the picker’s own copy', async () => {
    const uri = await write('picked.png', png(400, 300));
    const item = await pickedAsset({ uri, fileName: 'IMG.PNG' }).take(() => {});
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

  it('has a small picture beside it where views would read the whole photo, if it is large', async () => {
    pictures.areReadInFull = true;
    const previews = await Promise.all(
      [png(4000, 3000), png(400, 300)].map(async (content, number) => {
        const item = await pickedAsset({ uri: await write(`large-${number}.png`, content), fileName: 'IMG.PNG' }).take(() => {});
        return item.metadata?.thumbnailPath;
      }),
    ).finally(() => {
      pictures.areReadInFull = false;
    });
    expect(previews).toEqual([expect.stringContaining('/thumbnails/'), undefined]);
    expect(await fileSystem.sizeOf(pathOfFile(String(previews[0])))).toBeGreaterThan(0);
  });

  it('is refused when it is gone or over 500 MB, in words that help', async () => {
    const take = (file: PickedFile) => file.take(() => {});
    await expect(take(pickedDocument({ uri: `${temporary}/gone`, name: 'gone.txt' }))).rejects.toThrow('Failed to access file: gone.txt.');
    const asset = { uri: await write('large', 'x'), fileName: 'a.mp4', type: 'video/mp4' };
    await expect(take(pickedAsset({ ...asset, fileSize: 524_288_001 }))).rejects.toThrow(
      'File size (500MB) exceeds the maximum limit of 500MB',
    );
    expect(await take(pickedAsset({ ...asset, fileSize: 524_288_000 }))).toMatchObject({ type: 'video/mp4' });
  });
});
