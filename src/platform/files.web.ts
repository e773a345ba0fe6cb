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

export const files: Files = {
  async exists(path) {
    try {
      const { folder, name } = await locate(path, false);
      await folder.getFileHandle(name);
      return true;
    } catch (failure) {
      if (missing(failure)) return false;
      throw failure;
    }
  },
  async readText(path) {
    const { folder, name } = await locate(path, false);
    return (await (await folder.getFileHandle(name)).getFile()).text();
  },
  async writeText(path, text) {
    const { folder, name } = await locate(path, true);
    const stream = await (await folder.getFileHandle(name, { create: true })).createWritable();
    await stream.write(text);
    await stream.close();
  },
  async remove(path) {
    try {
      const { folder, name } = await locate(path, false);
      await folder.removeEntry(name);
    } catch (failure) {
      if (!missing(failure)) throw failure;
    }
  },
};
