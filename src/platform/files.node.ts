import type { Bytes } from './crypto.types';
import type { Files } from './files.types';

function filesInMemory(): Files {
  const contents = new Map<string, Bytes>();
  const read = (path: string) => {
    const bytes = contents.get(path);
    if (!bytes) throw new Error(`no such file: ${path}`);
    return bytes;
  };
  return {
    exists: async (path) => contents.has(path),
    readText: async (path) => new TextDecoder().decode(read(path)),
    writeText: async (path, text) => void contents.set(path, new TextEncoder().encode(text)),
    readBytes: async (path) => read(path).slice(),
    writeBytes: async (path, bytes) => void contents.set(path, bytes.slice()),
    remove: async (path) => void contents.delete(path),
  };
}

export const files = filesInMemory();
export const temporaryFiles = filesInMemory();
