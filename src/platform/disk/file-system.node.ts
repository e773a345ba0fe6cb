import { mkdtempSync, rmSync } from 'node:fs';
import { copyFile, mkdir, open, readdir, rename, rm, stat, statfs } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { thisDevice } from '../app/on-device.node';
import { once } from '../basics/once';
import type { FileSystem } from './file-system.types';

const root = once(() => {
  const folder = mkdtempSync(join(tmpdir(), 'mivra-device-'));
  process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
  return folder;
});

const isMissing = (failure: unknown) => (failure as NodeJS.ErrnoException).code === 'ENOENT';
const ifThere = <Result>(reading: Promise<Result>) =>
  reading.catch((failure) => {
    if (isMissing(failure)) return undefined;
    throw failure;
  });
const makeRoomFor = (path: string) => mkdir(dirname(path), { recursive: true });
const onThisDevice = (folder: string) => join(root(), thisDevice(), folder);

export const fileSystem: FileSystem = {
  folders: {
    get documents() {
      return onThisDevice('documents');
    },
    get library() {
      return onThisDevice('library');
    },
    get caches() {
      return onThisDevice('caches');
    },
    get temporary() {
      return onThisDevice('temporary');
    },
  },
  async freeSpace() {
    const { bavail, bsize } = await statfs(tmpdir());
    return bavail * bsize;
  },
  sizeOf: async (path) => (await ifThere(stat(path)))?.size,
  async list(folder) {
    const entries = (await ifThere(readdir(folder, { withFileTypes: true }))) ?? [];
    return Promise.all(
      entries.filter((entry) => entry.isFile()).map(async ({ name }) => ({ name, size: (await stat(join(folder, name))).size })),
    );
  },
  async open(path) {
    const file = await open(path);
    let at = 0;
    return {
      size: (await file.stat()).size,
      async read(most, into = new Uint8Array(most)) {
        const { bytesRead } = await file.read(into, 0, most, at);
        at += bytesRead;
        return into.subarray(0, bytesRead);
      },
      async seek(next) {
        at = next;
      },
      close: () => file.close(),
    };
  },
  async create(path) {
    await makeRoomFor(path);
    const file = await open(path, 'w');
    return {
      async write(bytes) {
        for (let at = 0; at < bytes.length; ) at += (await file.write(bytes, at)).bytesWritten;
      },
      overwrite: async (at, bytes) => void (await file.write(bytes, 0, bytes.length, at)),
      close: () => file.close(),
      async discard() {
        await file.close();
        await rm(path);
      },
    };
  },
  async copy(from, to, _, changes = []) {
    await makeRoomFor(to);
    await copyFile(from, to);
    if (!changes.length) return;
    const file = await open(to, 'r+');
    for (const { at, bytes } of changes) await file.write(bytes, 0, bytes.length, at);
    await file.close();
  },
  async move(from, to) {
    await makeRoomFor(to);
    await rename(from, to);
  },
  remove: (path) => rm(path, { recursive: true, force: true }),
};
