import type { FileSystem } from './file-system.types';
import { fileSystem } from './file-system.web';
import { allAnswered, ask, createHeld, hold } from './held-file.web';

/** The same, with each of its functions a question. */
const asking = <Api extends object>(api: Api): Api =>
  Object.fromEntries(
    Object.entries(api).map(([name, part]) => [name, part instanceof Function ? (...given: unknown[]) => ask(() => part(...given)) : part]),
  ) as Api;
const asked = asking(fileSystem);

/**
 * The browser's files for a thread of its own, which may wait for the disk: that is twenty times as fast as asking the browser for each
 * slice.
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
  create: async (path) => (await createHeld(path)) ?? asking(await asked.create(path)),
};
