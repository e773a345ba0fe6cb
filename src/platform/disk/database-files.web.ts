import { once } from '../basics/once';
import type { Bytes } from '../crypto/crypto.types';
import { done, inOneStep } from '../storage/indexed-db.web';
import type { FileStore } from './file-store.types';
import { KEEPS_SMALL_FILES } from './private-window';
import { TEMPORARY } from './site-folders.web';

/** Each file passes the memory as a whole. */
const LARGEST = 48_000_000;
/** On its way to the server a file takes a third more. */
const LARGEST_DRAFT = 65_000_000;

const database = once(() => {
  const request = indexedDB.open('mivra-files', 1);
  request.onupgradeneeded = () => {
    for (const store of ['sizes', 'contents']) request.result.createObjectStore(store);
  };
  return done(request);
});
const use = async <Result>(mode: IDBTransactionMode, task: (sizes: IDBObjectStore, contents: IDBObjectStore) => Promise<Result>) =>
  inOneStep(await database(), ['sizes', 'contents'], mode, task);

const keyOf = (path: string) => `/${path.split('/').filter(Boolean).join('/')}`;
const inside = (folder: string) => IDBKeyRange.bound(`${keyOf(folder)}/`, `${keyOf(folder)}/\uffff`);

const put = (path: string, content: ArrayBuffer) =>
  use('readwrite', async (sizes, contents) => {
    sizes.put(content.byteLength, keyOf(path));
    contents.put(content, keyOf(path));
  });

/** Keeps small files where a browser refuses its folders, as some do in private windows. */
export const databaseFiles: FileStore = {
  async find(path) {
    const content = await use('readonly', (_, contents) => done<ArrayBuffer | undefined>(contents.get(keyOf(path))));
    return content && new File([content], keyOf(path).replace(/.*\//, ''));
  },
  sizeOf: (path) => use('readonly', (sizes) => done<number | undefined>(sizes.get(keyOf(path)))),
  list: (folder) =>
    use('readonly', async (sizes) => {
      const [keys, values] = await Promise.all([done(sizes.getAllKeys(inside(folder))), done<number[]>(sizes.getAll(inside(folder)))]);
      return keys.flatMap((key, at) => {
        const name = String(key).slice(keyOf(folder).length + 1);
        return name.includes('/') ? [] : { name, size: values[at] ?? 0 };
      });
    }),
  async create(path) {
    const most = keyOf(path).startsWith(`${TEMPORARY}/`) ? LARGEST_DRAFT : LARGEST;
    const pieces: Blob[] = [];
    const changes: { at: number; bytes: Bytes }[] = [];
    let size = 0;
    const writeBlob = async (piece: Blob) => {
      size += piece.size;
      if (size > most) throw new Error(KEEPS_SMALL_FILES);
      pieces.push(piece);
    };
    return {
      writeBlob,
      write: (bytes) => writeBlob(new Blob([bytes])),
      overwrite: async (at, bytes) => void changes.push({ at, bytes }),
      async close() {
        const content = await new Blob(pieces).arrayBuffer();
        for (const { at, bytes } of changes) new Uint8Array(content).set(bytes, at);
        await put(path, content);
      },
      discard: async () => {},
    };
  },
  async move(from, to) {
    const content = await use('readonly', (_, contents) => done<ArrayBuffer | undefined>(contents.get(keyOf(from))));
    if (!content) throw new Error('There is no such file to move.');
    if (content.byteLength > LARGEST) throw new Error(KEEPS_SMALL_FILES);
    await put(to, content);
    await databaseFiles.remove(from);
  },
  remove: (path) =>
    use('readwrite', async (...stores) => {
      for (const store of stores) for (const key of [keyOf(path), inside(path)]) store.delete(key);
    }),
};
