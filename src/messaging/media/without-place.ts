import { fileSystem } from '@/platform/disk/file-system';
import type { Change, OnShare } from '@/platform/disk/file-system.types';
import { isFilm, placesInFilm } from './place-in-film';
import { placesInMatroska } from './place-in-matroska';
import { blanksFor, text } from './place-notes';

/** No photo is larger; of a larger file only the beginning is looked at. */
const MOST = 1 << 26;

async function placesIn(path: string): Promise<Change[]> {
  const file = await fileSystem.open(path);
  try {
    const head = await file.read(16);
    const beginning = text(head, 0, 12);
    if (isFilm(beginning)) return await placesInFilm(file);
    if (beginning.startsWith('\x1aE\xdf\xa3')) return await placesInMatroska(file);
    if (!/^(....ftyp|\xff\xd8\xff|\x89PNG|RIFF....WEBP|II\*\0|MM\0\*)/s.test(beginning)) return [];
    await file.seek(0);
    return blanksFor(await file.read(Math.min(MOST, file.size)));
  } finally {
    await file.close();
  }
}

/** Copies a file that is to be sent. A photo's or a video's copy doesn't say where it was taken; any other is the same to the byte. */
export const copyWithoutPlace = async (from: string, to: string, onProgress?: OnShare) =>
  fileSystem.copy(from, to, onProgress, await placesIn(from));
