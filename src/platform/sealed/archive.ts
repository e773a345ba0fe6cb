/*
 * Packs and unpacks through the native zip module, by way of a temporary folder of its own for
 * each call. Files are moved into that folder and out again rather than copied, and it is removed
 * at the end, so whatever is to be kept must have left it by then.
 */
import { BEST_SPEED, listContents, NO_COMPRESSION, unzip, zip } from 'react-native-zip-archive';
import { newId } from '../basics/ids';
import { fileSystem } from '../disk/file-system';
import type { Archives } from './archive.types';
import { mostUnpacked, TOO_LARGE } from './archive-limit';

/** The native module names files by their own names, so each goes through a folder where it has the wanted one. */
async function withFolder<Result>(use: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = `${fileSystem.folders.temporary}/cloud-backup-temp/archive-${newId()}`;
  try {
    return await use(folder);
  } finally {
    await fileSystem.remove(folder);
  }
}

export const archives: Archives = {
  pack: (archive, files, options) =>
    withFolder(async (folder) => {
      for (const { name, path } of files) await fileSystem.move(path, `${folder}/${name}`);
      try {
        // The native module would add to an existing archive.
        await fileSystem.remove(archive);
        await zip(
          files.map(({ name }) => `${folder}/${name}`),
          archive,
          options?.isCompressed ? BEST_SPEED : NO_COMPRESSION,
        );
      } finally {
        // The sources themselves lie in the folder, so they go back even when zipping fails,
        // before withFolder removes it.
        for (const { name, path } of files) await fileSystem.move(`${folder}/${name}`, path);
      }
    }),
  unpack: (archive, files) =>
    withFolder(async (folder) => {
      // Maps the path of each entry that is no folder to its declared size.
      const there = new Map((await listContents(archive)).flatMap((entry) => (entry.isDirectory ? [] : [[entry.path, entry.size]])));
      const found = files.filter(({ name }) => there.has(name));
      // Without a known size the limit is 0, which refuses any wanted entry that declares content.
      const most = mostUnpacked((await fileSystem.sizeOf(archive)) ?? 0);
      if (found.some(({ name }) => (there.get(name) ?? 0) > most)) throw new Error(TOO_LARGE);
      // When nothing was found, the module isn't called at all and the result is an empty list.
      if (found.length) await unzip(archive, folder, { entries: found.map(({ name }) => name) });
      for (const { name, path } of found) await fileSystem.move(`${folder}/${name}`, path);
      return found.map(({ name }) => name);
    }),
};
