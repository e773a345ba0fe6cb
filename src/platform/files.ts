import { File, Paths } from 'expo-file-system';
import type { Files } from './files.types';

const at = (path: string) => new File(Paths.document, path);

export const files: Files = {
  exists: async (path) => at(path).exists,
  readText: (path) => at(path).text(),
  async writeText(path, text) {
    const file = at(path);
    if (!file.exists) file.create({ intermediates: true });
    file.write(text);
  },
  async remove(path) {
    const file = at(path);
    if (file.exists) file.delete();
  },
};
