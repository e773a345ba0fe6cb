/*
 * Packs and unpacks zip files as streams, for any file system that can also give a Blob for a
 * path. Both ways write through one helper, which keeps a file only when it was filled without a
 * failure. Unpacking bounds each file by the size of the archive, first by what an entry declares
 * and then by the bytes that really come.
 */
import { BlobReader, configure, ZipReader, ZipWriter } from '@zip.js/zip.js';
import type { Bytes } from '../crypto/crypto.types';
import type { FileSystem, NewFile } from '../disk/file-system.types';
import type { Archives } from './archive.types';
import { mostUnpacked, TOO_LARGE } from './archive-limit';

/** Over files that are read where they lie, so that none is ever whole in memory. */
export function archivesOver(files: FileSystem, blobAt: (path: string) => Promise<Blob>): Archives {
  // This setting holds for zip.js as a whole: its work stays on the calling thread.
  configure({ useWebWorkers: false });

  const into = (file: NewFile, most: number) => {
    let size = 0;
    const write = (bytes: Bytes) => {
      size += bytes.length;
      // Counted before writing, so the piece that crosses the limit never reaches the file.
      if (size > most) throw new Error(TOO_LARGE);
      return file.write(bytes);
    };
    return new WritableStream<Bytes>({ write }, { highWaterMark: 1 });
  };

  async function write(path: string, fill: (target: WritableStream<Bytes>) => Promise<unknown>, most = Number.POSITIVE_INFINITY) {
    const file = await files.create(path);
    try {
      await fill(into(file, most));
    } catch (failure) {
      // A half-written file must not stay behind, and the caller still gets the first failure.
      await file.discard();
      throw failure;
    }
    await file.close();
  }

  return {
    pack: (archive, entries, options) =>
      write(archive, async (target) => {
        const zip = new ZipWriter(target, { level: options?.isCompressed ? 1 : 0 });
        for (const { name, path } of entries) await zip.add(name, new BlobReader(await blobAt(path)));
        await zip.close();
      }),
    async unpack(archive, wanted) {
      const source = await blobAt(archive);
      const zip = new ZipReader(new BlobReader(source), { checkSignature: true });
      // An archive of 2,000 bytes may give files of up to 200,000 bytes each.
      const most = mostUnpacked(source.size);
      try {
        const found: string[] = [];
        for (const entry of await zip.getEntries()) {
          const file = wanted.find(({ name }) => name === entry.filename);
          // Names must match in full, so an entry within a folder isn't taken for one at the top.
          // Of several entries with the same name the first counts.
          if (!file || entry.directory || found.includes(file.name)) continue;
          // A quick refusal by the declared size. That may be a lie, so writing has the same limit.
          if (entry.uncompressedSize > most) throw new Error(TOO_LARGE);
          await write(file.path, (target) => entry.getData(target), most);
          found.push(file.name);
        }
        return found;
      } finally {
        await zip.close();
      }
    },
  };
}
