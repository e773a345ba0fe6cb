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

const open = new Set<Promise<unknown>>();
/**
 * Private windows lose the answer to a question about files when the thread waits for the disk meanwhile, and who has asked waits for good. So
 * nobody here waits for the disk while a question is open.
 */
function ask<Answer>(question: () => Promise<Answer>): Promise<Answer> {
  const answer = question();
  const end: Promise<unknown> = answer.catch(() => {}).finally(() => open.delete(end));
  open.add(end);
  return answer;
}
async function allAnswered() {
  while (open.size) await Promise.all(open);
}

/** The same, with each of its functions a question. */
const asking = <Api extends object>(api: Api): Api =>
  Object.fromEntries(
    Object.entries(api).map(([name, part]) => [name, part instanceof Function ? (...given: unknown[]) => ask(() => part(...given)) : part]),
  ) as Api;
const asked = asking(fileSystem);

/** Nothing where another thread has the file, or the browser can't do it. */
const hold = (path: string, options?: { mode: 'read-only' }) =>
  ask(async (): Promise<HeldFile | undefined> => {
    try {
      const { folder, name } = await locate(path, !options);
      return await ((await folder.getFileHandle(name, { create: !options })) as Holdable).createSyncAccessHandle(options);
    } catch {
      return undefined;
    }
  });

/**
 * The browser's files for a thread of its own, which may wait for the disk: that is twenty times as fast as asking the browser for each
 * slice. What is being written lies there already, so it belongs under a temporary name.
 */
export const threadFileSystem: FileSystem = {
  ...asked,
  async open(path) {
    const file = await hold(path, { mode: 'read-only' });
    if (!file) return asking(await asked.open(path));
    await allAnswered();
    let at = 0;
    return {
      size: file.getSize(),
      async read(most, into = new Uint8Array(most)) {
        await allAnswered();
        const count = file.read(into.subarray(0, most), { at });
        at += count;
        return into.subarray(0, count);
      },
      async seek(next) {
        at = next;
      },
      async close() {
        await allAnswered();
        file.close();
      },
    };
  },
  async create(path) {
    const file = await hold(path);
    if (!file) return asking(await asked.create(path));
    await allAnswered();
    file.truncate(0);
    let size = 0;
    const put = async (bytes: Uint8Array, at: number) => {
      await allAnswered();
      if (file.write(bytes, { at }) < bytes.length) throw new Error('There is no room for the file.');
    };
    const close = async () => {
      await allAnswered();
      file.close();
    };
    return {
      async write(bytes) {
        await put(bytes, size);
        size += bytes.length;
      },
      overwrite: (at, bytes) => put(bytes, at),
      async close() {
        await allAnswered();
        file.flush();
        await close();
      },
      async discard() {
        await close();
        await asked.remove(path);
      },
    };
  },
};
