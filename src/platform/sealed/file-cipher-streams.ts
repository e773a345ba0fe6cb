import { newId } from '../basics/ids';
import type { Bytes } from '../crypto/crypto.types';
import type { FileSystem, NewFile, OnShare } from '../disk/file-system.types';
import { DigestMismatch, type FileCipher, TAG_BYTES } from './file-cipher.types';

type Stream = {
  update(slice: Bytes): Bytes | Promise<Bytes>;
};

/** AES-256-GCM and SHA-256 as streams. Every slice but the last is a multiple of 16 bytes. */
export type StreamPrimitives = {
  sha256(): { update(slice: Bytes): unknown; digest(): Bytes };
  sealer(key: Bytes, iv: Bytes): Stream & { tag(): Bytes | Promise<Bytes> };
  /** `end` fails when what was opened isn't what had been sealed. */
  opener(key: Bytes, iv: Bytes): Stream & { end(tag: Bytes): void | Promise<void> };
};

/** Large enough that the file system costs little, and small enough for others to get their turn in between. */
const SLICE = 1 << 20;

export function fileCipherOver({ sha256, sealer, opener }: StreamPrimitives, files: FileSystem): FileCipher {
  /** Hands on a file, while the bytes after these are already being read. The last `kept` bytes come back as the result. */
  async function eachSlice(path: string, use: (slice: Bytes) => unknown, onProgress: OnShare = () => {}, kept = 0) {
    const file = await files.open(path);
    try {
      const whole = Math.max(0, file.size - kept);
      let left = whole;
      // Two buffers take turns, one being read into while the other is encrypted: allocating for each slice costs more than the cipher.
      const memory = [new Uint8Array(Math.min(SLICE, left)), new Uint8Array(Math.min(SLICE, left))];
      let turn = 0;
      const next = () => (left > 0 ? file.read(Math.min(SLICE, left), memory[turn++ % 2]) : undefined);
      let reading = next();
      while (reading) {
        const slice = await reading;
        if (slice.length !== Math.min(SLICE, left)) throw new Error('The file became shorter while it was read.');
        left -= slice.length;
        const share = 1 - left / whole;
        reading = next();
        await use(slice);
        onProgress(share);
      }
      return await file.read(kept);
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

  return {
    async seal(from, to, key, iv, onProgress) {
      const [plain, sealed, cipher] = [sha256(), sha256(), sealer(key, iv)];
      let plainSize = 0;
      await write(to, async (file) => {
        const encrypt = async (slice: Bytes) => {
          plainSize += slice.length;
          plain.update(slice);
          const encrypted = await cipher.update(slice);
          sealed.update(encrypted);
          await file.write(encrypted);
        };
        await eachSlice(from, encrypt, onProgress);
        const tag = await cipher.tag();
        sealed.update(tag);
        await file.write(tag);
      });
      return { plainHash: plain.digest(), digest: sealed.digest(), plainSize, sealedSize: plainSize + TAG_BYTES };
    },

    async open(from, to, key, iv, expected, onProgress) {
      const [sealed, cipher] = [sha256(), opener(key, iv)];
      // Decrypted to a temporary file, which is moved to its place only once the tag has proved it genuine.
      const unverified = `${files.folders.temporary}/unverified-${newId()}`;
      await write(unverified, async (file) => {
        const decrypt = async (slice: Bytes) => {
          sealed.update(slice);
          await file.write(await cipher.update(slice));
        };
        const tag = await eachSlice(from, decrypt, onProgress, TAG_BYTES);
        sealed.update(tag);
        const digest = sealed.digest();
        if (digest.length !== expected.length || digest.some((byte, at) => byte !== expected[at])) throw new DigestMismatch();
        await cipher.end(tag);
      });
      await files.move(unverified, to);
    },
  };
}
