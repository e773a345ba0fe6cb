import type { Bytes } from '../crypto/crypto.types';
import type { NewFile } from './file-system.types';
import { locate, siteFolders } from './site-folders.web';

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
export function ask<Answer>(question: () => Promise<Answer>): Promise<Answer> {
  const answer = question();
  const end: Promise<unknown> = answer.catch(() => {}).finally(() => open.delete(end));
  open.add(end);
  return answer;
}
export async function allAnswered() {
  while (open.size) await Promise.all(open);
}

/** Nothing where another thread has the file, or the browser can't do it. */
export const hold = (path: string, options?: { mode: 'read-only' }) =>
  ask(async (): Promise<HeldFile | undefined> => {
    try {
      const { folder, name } = await locate(path, !options);
      return await ((await folder.getFileHandle(name, { create: !options })) as Holdable).createSyncAccessHandle(options);
    } catch {
      return undefined;
    }
  });

/** What is being written lies there already, so it belongs under a temporary name. Nothing where the file can't be held. */
export async function createHeld(path: string): Promise<NewFile | undefined> {
  const file = await hold(path);
  if (!file) return undefined;
  await allAnswered();
  file.truncate(0);
  let size = 0;
  const put = async (bytes: Bytes, at: number) => {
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
      await ask(() => siteFolders.remove(path));
    },
  };
}
