import { fileSystem } from '../disk/file-system';
import { fileAt } from '../disk/file-system.web';
import type { Archives } from './archive.types';

/** Loaded with the first archive: few people ever need one in a browser. */
const load = async (): Promise<Archives> => (await import('./archive-zip')).archivesOver(fileSystem, fileAt);

export const archives: Archives = {
  pack: async (...given) => (await load()).pack(...given),
  unpack: async (...given) => (await load()).unpack(...given),
};
