import { log } from '../basics/log';
import type { Bytes } from '../crypto/crypto.types';
import { fileSystem } from '../disk/file-system';
import type { DatabaseCopies } from './database.types';
import { done, inOneStep } from './indexed-db.web';

/**
 * Here SQLite keeps its files in the pages of one IndexedDB database, which has the name of the file that is always open. The copies lie
 * beside that: "metadata" has a record for each file, "blocks" its pages, whose offsets are negative.
 */
const HOME = 'powersync-prod.db';
/** pages that go over at once */
const PAGES = 256;
/** as long as SQLite's pages */
const NOISE = 4096;
const MOST_NOISE = 200_000_000;

type Metadata = { name: string; fileSize: number; version: number };
type Block = { path: string; offset: number; version: number; data: Bytes };

async function withStores<Result>(mode: IDBTransactionMode, use: (metadata: IDBObjectStore, blocks: IDBObjectStore) => Promise<Result>) {
  const home = await done(indexedDB.open(HOME));
  try {
    return await inOneStep(home, ['metadata', 'blocks'], mode, use);
  } finally {
    home.close();
  }
}

/** Paths may be long, and SQLite's names here may not. */
const nameOf = (path: string) => `copy/${path.split('/').slice(-2).join('/')}`;
const keyOf = (path: string) => `/${nameOf(path)}`;
const pagesOf = (key: string, from = Number.POSITIVE_INFINITY, to = 0) =>
  IDBKeyRange.bound([key, -from], [key, -to, Number.POSITIVE_INFINITY]);

const remove = (keys: string[]) =>
  withStores('readwrite', async (metadata, blocks) => {
    for (const key of keys) {
      metadata.delete(key);
      blocks.delete(pagesOf(key));
    }
  });

/** The first page says how long pages are. A log that isn't there any more isn't looked for. */
function preparePage(first: Bytes): number {
  if (first[18] === 2) first.set([1, 1], 18);
  const size = (first[16] ?? 0) * 256 + (first[17] ?? 0);
  return size === 1 ? 65_536 : size || 4096;
}

export const databaseCopies: DatabaseCopies = {
  nameOf,
  async takeOut(path) {
    const key = keyOf(path);
    const size = await withStores('readonly', async (metadata) => (await done<Metadata | undefined>(metadata.get(key)))?.fileSize);
    if (!size) throw new Error('The copy of the database is missing.');
    const file = await fileSystem.create(path);
    try {
      for (let at = 0; at < size; ) {
        const found = await withStores('readonly', async (_, blocks) => {
          const first = await done<Block | undefined>(blocks.get(pagesOf(key, at, at)));
          const step = (first?.data.length ?? 0) * PAGES;
          return step ? done<Block[]>(blocks.getAll(pagesOf(key, at + step - 1, at))) : [];
        });
        const length = found.reduce((sum, { data }) => sum + data.length, 0);
        if (!length) throw new Error('The copy of the database has a gap.');
        const part = new Uint8Array(length);
        for (const { offset, data } of found) part.set(data, -offset - at);
        await file.write(part);
        at += length;
      }
    } catch (failure) {
      await file.discard();
      throw failure;
    }
    await file.close();
    await remove([key]);
  },
  async bringIn(path) {
    const key = keyOf(path);
    await remove([key]);
    const file = await fileSystem.open(path);
    try {
      const head = await file.read(65_536);
      const page = preparePage(head);
      for (let at = 0, part = head; part.length; at += part.length, part = await file.read(page * PAGES)) {
        const bytes = part;
        await withStores('readwrite', async (_, blocks) => {
          for (let from = 0; from < bytes.length; from += page)
            blocks.put({ path: key, offset: -(at + from), version: 0, data: bytes.slice(from, from + page) } satisfies Block);
        });
      }
      await withStores(
        'readwrite',
        async (metadata) => void metadata.put({ name: key, fileSize: file.size, version: 0 } satisfies Metadata),
      );
    } finally {
      await file.close();
    }
  },
  forget: (path) => remove([keyOf(path)]),
  async forgetAll() {
    const left = await withStores('readonly', async (metadata) => (await done(metadata.getAllKeys())) as string[]);
    await remove(left.filter((key) => key.startsWith('/copy/')));
  },
  async writeOver(deletedBytes) {
    const key = '/copy/noise';
    const end = Math.min(deletedBytes / 2, MOST_NOISE);
    try {
      for (let at = 0; at < end; at += PAGES * NOISE)
        await withStores('readwrite', async (_, blocks) => {
          for (let page = 0; page < PAGES; page++)
            blocks.put({ path: key, offset: -(at + page * NOISE), version: 0, data: crypto.getRandomValues(new Uint8Array(NOISE)) });
        });
    } catch (failure) {
      log.warn('What was deleted may still be on the disk:', failure);
    }
    await remove([key]).catch(() => {});
  },
};
