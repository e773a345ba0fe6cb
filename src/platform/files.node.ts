import type { Files } from './files.types';

const contents = new Map<string, string>();

export const files: Files = {
  exists: async (path) => contents.has(path),
  async readText(path) {
    const text = contents.get(path);
    if (text === undefined) throw new Error(`no such file: ${path}`);
    return text;
  },
  writeText: async (path, text) => void contents.set(path, text),
  remove: async (path) => void contents.delete(path),
};
