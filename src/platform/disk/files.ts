import type { Bytes } from '../crypto/crypto.types';
import { fileSystem } from './file-system';
import type { Files } from './files.types';

async function readBytes(path: string): Promise<Bytes> {
  const file = await fileSystem.open(path);
  try {
    return await file.read(file.size);
  } finally {
    await file.close();
  }
}

async function writeBytes(path: string, bytes: Bytes) {
  const file = await fileSystem.create(path);
  try {
    await file.write(bytes);
  } catch (failure) {
    await file.discard();
    throw failure;
  }
  await file.close();
}

const filesIn = (folder: 'library' | 'temporary'): Files => {
  const at = (path: string) => `${fileSystem.folders[folder]}/${path}`;
  return {
    exists: async (path) => (await fileSystem.sizeOf(at(path))) !== undefined,
    readText: async (path) => new TextDecoder().decode(await readBytes(at(path))),
    writeText: (path, text) => writeBytes(at(path), new TextEncoder().encode(text)),
    readBytes: (path) => readBytes(at(path)),
    writeBytes: (path, bytes) => writeBytes(at(path), bytes),
    remove: (path) => fileSystem.remove(at(path)),
  };
};

/** the app's own folder, which lasts, and in which nobody tidies up */
export const files = filesIn('library');
/** working files */
export const temporaryFiles = filesIn('temporary');
