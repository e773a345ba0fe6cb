/*
 * Checks that saving on Android leaves either the whole file or nothing in the picked folder, and
 * that file addresses keep unusual names intact. The picked folder is a map in memory behind a
 * mocked picker. The first test changes its room and its picker between steps, so the order of
 * those steps counts.
 */
import { randomBytes } from 'node:crypto';
import { expect, it, vi } from 'vitest';
import { pathOfUri, uriOf } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';

/** A folder of Android as other apps lend it: its files can be written, nothing can be copied onto them. */
const lent = vi.hoisted(() => {
  const files = new Map<string, Uint8Array>();
  const state = { files, room: Number.POSITIVE_INFINITY, pick: async () => ({ name: 'Download', createFile }) as unknown };
  const createFile = (name: string) => {
    files.set(name, new Uint8Array());
    return {
      write(bytes: Uint8Array, { append = false } = {}) {
        // Without append a write starts from nothing, so a writer that left it out would keep just
        // its last slice.
        const before = (append && files.get(name)) || new Uint8Array();
        if (before.length + bytes.length > state.room) throw new Error('No space left on device');
        files.set(name, Buffer.concat([before, bytes]));
      },
      delete: () => files.delete(name),
    };
  };
  return state;
});
vi.mock('expo-file-system', () => ({ Directory: { pickDirectoryAsync: () => lent.pick() } }));
vi.mock('expo', () => ({ requireOptionalNativeModule: () => null }));
vi.mock('react-native', () => ({ Platform: { OS: 'android' } }));
vi.mock('@react-native-documents/viewer', () => ({}));

it('Android saves a whole file into the folder the person picks, or nothing of it', async () => {
  // The file of the phone itself, which Node would pass over.
  const phone = './documents.ts';
  const { documents }: typeof import('./documents') = await import(/* @vite-ignore */ phone);
  // Large enough for three slices: twice 1,048,576 bytes, then 402,848.
  const bytes = randomBytes(2_500_000);
  const path = `${fileSystem.folders.temporary}/film.mp4`;
  const made = await fileSystem.create(path);
  await made.write(bytes);
  await made.close();
  const file = { path, name: 'film.mp4', mimeType: 'video/mp4' };

  expect(await documents.save(file)).toBe('Download');
  expect(bytes.equals(lent.files.get('film.mp4') ?? new Uint8Array())).toBe(true);

  // The first slice still fits; the second would make 2,097,152 bytes and throws, so a partly
  // written file is there to be deleted.
  lent.room = 2_000_000;
  await expect(documents.save(file)).rejects.toThrow('No space left');
  expect(lent.files.size).toBe(0);

  lent.pick = () => Promise.reject(Object.assign(new Error('cancelled'), { code: 'ERR_PICKER_CANCELLED' }));
  expect(await documents.save(file)).toBeUndefined();
  await fileSystem.remove(path);
});

it('the phone finds a file whatever its name holds', () => {
  for (const path of ['/files/Invoice #2.pdf', '/files/Why?.txt', '/files/100%25 é.png']) {
    // A bare "#" or "?" would begin a hash or a search and cut the name short.
    expect(new URL(uriOf(path)).search + new URL(uriOf(path)).hash).toBe('');
    expect(pathOfUri(uriOf(path))).toBe(path);
  }
  expect(uriOf('content://media/7#a')).toBe('content://media/7#a');
});
