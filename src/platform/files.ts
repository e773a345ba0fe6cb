import { type Directory, File, Paths } from 'expo-file-system';
import type { Bytes } from './crypto.types';
import type { Files } from './files.types';

function filesIn(folder: Directory): Files {
  const at = (path: string) => new File(folder, path);
  const write = (path: string, content: string | Bytes) => {
    const file = at(path);
    if (!file.exists) file.create({ intermediates: true });
    file.write(content);
  };
  return {
    exists: async (path) => at(path).exists,
    readText: (path) => at(path).text(),
    writeText: async (path, text) => write(path, text),
    readBytes: async (path) => (await at(path).bytes()) as Bytes,
    writeBytes: async (path, bytes) => write(path, bytes),
    async remove(path) {
      const file = at(path);
      if (file.exists) file.delete();
    },
  };
}

/** the documents folder, which lasts */
export const files = filesIn(Paths.document);
/** the folder that the system may empty */
export const temporaryFiles = filesIn(Paths.cache);
