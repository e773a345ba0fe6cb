import type { FileSystem } from './file-system.types';
import { fileSystem, locate } from './file-system.web';

/** A file that only this thread has. Pages can't have one, so the types for pages don't know it. */
type HeldFile = {
  getSize(): number;
  read(into: Uint8Array, place: { at: number }): number;
  write(bytes: Uint8Array, place: { at: number }): number;
  truncate(size: number): void;
  flush(): void;
  close(): void;
};
type Holdable = FileSystemFileHandle & { createSyncAccessHandle(options?: { mode: 'read-only' }): Promise<HeldFile> };

/** Nothing where another thread has the file, or the browser can't do it. */
async function hold(path: string, options?: { mode: 'read-only' }): Promise<HeldFile | undefined> {
  try {
    const { folder, name } = await locate(path, !options);
    return await ((await folder.getFileHandle(name, { create: !options })) as Holdable).createSyncAccessHandle(options);
  } catch {
    return undefined;
  }
}

/**
 * The browser's files for a thread of its own, which may wait for the disk: that is twenty times as fast as asking the browser for each
 * slice. What is being written lies there already, so it belongs under a temporary name.
 */
export const threadFileSystem: FileSystem = {
  ...fileSystem,
  async open(path) {
    const file = await hold(path, { mode: 'read-only' });
    if (!file) return fileSystem.open(path);
    let at = 0;
    return {
      size: file.getSize(),
      async read(most, into = new Uint8Array(most)) {
        const count = file.read(into.subarray(0, most), { at });
        at += count;
        return into.subarray(0, count);
      },
      close: async () => file.close(),
    };
  },
  async create(path) {
    const file = await hold(path);
    if (!file) return fileSystem.create(path);
    file.truncate(0);
    let size = 0;
    const put = (bytes: Uint8Array, at: number) => {
      if (file.write(bytes, { at }) < bytes.length) throw new Error('There is no room for the file.');
    };
    return {
      async write(bytes) {
        put(bytes, size);
        size += bytes.length;
      },
      overwrite: async (at, bytes) => put(bytes, at),
      async close() {
        file.flush();
        file.close();
      },
      async discard() {
        file.close();
        await fileSystem.remove(path);
      },
    };
  },
};
