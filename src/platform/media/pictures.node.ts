import { readFile } from 'node:fs/promises';
import { fileSystem } from '../disk/file-system';
import type { Pictures } from './pictures.types';

/** Node draws no pictures: they stay as they are, and only PNG says its size. */
export const pictures: Pictures = {
  areReadInFull: false,
  async shrink(from, to) {
    const size = await pictures.sizeOf(from);
    await fileSystem.copy(from, to);
    return size;
  },
  async sizeOf(path) {
    const head = (await readFile(path)).subarray(0, 24);
    if (head.toString('latin1', 1, 4) !== 'PNG') throw new Error('This file is no picture.');
    return { width: head.readUInt32BE(16), height: head.readUInt32BE(20) };
  },
};
