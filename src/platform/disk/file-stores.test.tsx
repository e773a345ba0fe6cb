import { expect, test } from 'vitest';
import { databaseFiles } from './database-files.web';
import { KEEPS_SMALL_FILES } from './private-window';
import { siteFolders } from './site-folders.web';

const bytes = (text: string) => new TextEncoder().encode(text);

test.each([
  ['the folders of a site', siteFolders],
  ['the database of a private window', databaseFiles],
])('%s keep files until they are removed', async (_, store) => {
  const read = async (path: string) => (await store.find(path))?.text();
  const write = async (path: string, text: string) => {
    const file = await store.create(path);
    await file.write(bytes(`..${text}..`).subarray(2, -2));
    await file.writeBlob(new Blob(['!']));
    await file.overwrite(0, bytes('T'));
    expect(await read(path)).not.toBe(`T${text.slice(1)}!`);
    await file.close();
  };
  await write('/media/images/one.jpg', 'the lake');
  await write('/media/images/small/two.jpg', 'the hill');
  expect(await read('/media/images/one.jpg')).toBe('The lake!');
  expect(await store.list('/media/images')).toEqual([{ name: 'one.jpg', size: 9 }]);
  await store.move('/media/images/one.jpg', '/media/images/small/two.jpg');
  expect(await read('/media/images/small/two.jpg')).toBe('The lake!');
  expect(await store.sizeOf('/media/images/one.jpg')).toBeUndefined();

  const given = await store.create('/media/images/small/two.jpg');
  await given.write(bytes('something else'));
  await given.discard();
  expect(await read('/media/images/small/two.jpg')).toBe('The lake!');
  await store.remove('/media');
  expect(await read('/media/images/small/two.jpg')).toBeUndefined();
  expect(await store.list('/media/images/small')).toEqual([]);
});

test('a private window refuses what is too large for it, and leaves nothing of it', async () => {
  const film = await databaseFiles.create('/media/film.mp4');
  await film.writeBlob(new Blob([new Uint8Array(40_000_000)]));
  await expect(film.writeBlob(new Blob([new Uint8Array(10_000_000)]))).rejects.toThrow(KEEPS_SMALL_FILES);
  await film.discard();
  expect(await databaseFiles.find('/media/film.mp4')).toBeUndefined();
});
