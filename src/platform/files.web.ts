import type { Bytes } from './crypto.types';
import type { Files } from './files.types';

/** The origin-private file system: real files that no other page can see. */
async function locate(path: string, create: boolean) {
  const steps = path.split('/').filter(Boolean);
  const name = steps.pop();
  if (!name) throw new Error('a file needs a name');
  let folder = await navigator.storage.getDirectory();
  for (const step of steps) folder = await folder.getDirectoryHandle(step, { create });
  return { folder, name };
}

const missing = (failure: unknown) => failure instanceof DOMException && failure.name === 'NotFoundError';

const opened = async (path: string) => {
  const { folder, name } = await locate(path, false);
  return (await folder.getFileHandle(name)).getFile();
};

async function write(path: string, content: string | Bytes) {
  const { folder, name } = await locate(path, true);
  const stream = await (await folder.getFileHandle(name, { create: true })).createWritable();
  await stream.write(content);
  await stream.close();
}

const filesIn = (root: string): Files => ({
  async exists(path) {
    try {
      await opened(root + path);
      return true;
    } catch (failure) {
      if (missing(failure)) return false;
      throw failure;
    }
  },
  readText: async (path) => (await opened(root + path)).text(),
  writeText: (path, text) => write(root + path, text),
  readBytes: async (path) => new Uint8Array(await (await opened(root + path)).arrayBuffer()),
  writeBytes: (path, bytes) => write(root + path, bytes),
  async remove(path) {
    try {
      const { folder, name } = await locate(root + path, false);
      await folder.removeEntry(name);
    } catch (failure) {
      if (!missing(failure)) throw failure;
    }
  },
});

/** the documents folder, which lasts */
export const files = filesIn('');
/** working files */
export const temporaryFiles = filesIn('.temporary/');
