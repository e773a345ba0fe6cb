import type { Bytes } from './crypto.types';
import type { OpenSsl } from './crypto-openssl';
import { DigestMismatch, type FileCipher, TAG_BYTES } from './file-cipher.types';
import type { FileSystem, NewFile } from './file-system.types';
import { newId } from './ids';

/** Large enough that the file system costs little, and small enough for the interface to get its turn in between. */
const SLICE = 1 << 20;

export function fileCipherOver(openSsl: OpenSsl, files: FileSystem): FileCipher {
  /** Hands on the next so many bytes of a file, while the ones after them are already being read. */
  async function eachSlice(path: string, most: number, use: (slice: Bytes) => Promise<unknown> | undefined) {
    const file = await files.open(path);
    try {
      let left = Math.min(most, file.size);
      const next = () => (left > 0 ? file.read(Math.min(SLICE, left)) : undefined);
      let reading = next();
      while (reading) {
        const slice = await reading;
        if (!slice.length) throw new Error('The file became shorter while it was read.');
        left -= slice.length;
        reading = next();
        await use(slice);
      }
    } finally {
      await file.close();
    }
  }

  async function write(path: string, fill: (file: NewFile) => Promise<void>) {
    const file = await files.create(path);
    try {
      await fill(file);
    } catch (failure) {
      await file.discard();
      throw failure;
    }
    await file.close();
  }

  const own = (bytes: Uint8Array) => new Uint8Array(bytes);

  return {
    async seal(from, to, key, iv) {
      const [plainHash, digest] = [openSsl.createHash('sha256'), openSsl.createHash('sha256')];
      const cipher = openSsl.createCipheriv('aes-256-gcm', key, iv);
      let plainSize = 0;
      await write(to, async (file) => {
        await eachSlice(from, Number.POSITIVE_INFINITY, (slice) => {
          plainSize += slice.length;
          plainHash.update(slice);
          const sealed = cipher.update(slice) as unknown as Bytes;
          digest.update(sealed);
          return file.write(sealed);
        });
        cipher.final();
        const tag = own(cipher.getAuthTag());
        digest.update(tag);
        await file.write(tag);
      });
      return { plainHash: own(plainHash.digest()), digest: own(digest.digest()), plainSize, sealedSize: plainSize + TAG_BYTES };
    },

    async open(from, to, key, iv, expected) {
      const digest = openSsl.createHash('sha256');
      let tag = new Uint8Array();
      let size = 0;
      await eachSlice(from, Number.POSITIVE_INFINITY, (slice) => {
        digest.update(slice);
        size += slice.length;
        const end = new Uint8Array([...tag, ...slice.subarray(-TAG_BYTES)]);
        tag = end.subarray(-TAG_BYTES);
        return undefined;
      });
      if (openSsl.Buffer.compare(digest.digest(), expected) !== 0) throw new DigestMismatch();

      const decipher = openSsl.createDecipheriv('aes-256-gcm', key, iv);
      decipher.setAuthTag(tag);
      // What isn't known to be genuine yet never lies where somebody might look for it.
      const unverified = `${files.folders.temporary}/unverified-${newId()}`;
      await write(unverified, async (file) => {
        await eachSlice(from, size - TAG_BYTES, (slice) => file.write(decipher.update(slice) as unknown as Bytes));
        decipher.final();
      });
      await files.move(unverified, to);
    },
  };
}
