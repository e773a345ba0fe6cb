/*
 * Seals and opens files of telling sizes with two ciphers, the platform's and the browser's, each
 * opening what the other sealed. Both must also give the very bytes that sealing in one piece
 * gives.
 */
import { expect, it } from 'vitest';
import { asyncPrimitives } from '../crypto/crypto';
import { fileSystem } from '../disk/file-system';
import { fileCipher } from './file-cipher';
import { fileCipherOver } from './file-cipher-streams';
import { webStreams } from './web-crypto-streams';

const browser = fileCipherOver(webStreams, fileSystem);
const path = (name: string) => `${fileSystem.folders.temporary}/${name}`;
const read = async (name: string) => {
  const file = await fileSystem.open(path(name));
  const content = await file.read(file.size);
  await file.close();
  return content;
};

// Around the blocks of the cipher and the slices in which files are read.
it.each([0, 1, 15, 16, 17, 1_048_575, 1_048_576, 2_097_153])(
  'phone and browser write and read the same sealed file of %i bytes',
  async (size) => {
    // The shift makes each stretch of 256 bytes differ from the one before: byte 0 is 0, while
    // byte 256 is 3328 + 1, stored as 1. Swapped or repeated slices would show.
    const plain = new Uint8Array(size).map((_, at) => at * 13 + (at >> 8));
    const [key, iv] = [new Uint8Array(32).fill(7), new Uint8Array(12).fill(9)];
    const file = await fileSystem.create(path('plain'));
    await file.write(plain);
    await file.close();

    const whole = await asyncPrimitives.aesGcm.seal(key, iv, plain);
    for (const [at, cipher] of [fileCipher, browser].entries()) {
      const sealed = await cipher.seal(path('plain'), path(`sealed${at}`), key, iv);
      expect(Buffer.compare(await read(`sealed${at}`), whole)).toBe(0);
      const other = at ? fileCipher : browser;
      await other.open(path(`sealed${at}`), path('opened'), key, iv, sealed.digest);
      expect(Buffer.compare(await read('opened'), plain)).toBe(0);
      // The digest is right and only the key is wrong, so it is the tag that has to refuse this.
      await expect(other.open(path(`sealed${at}`), path('forged'), new Uint8Array(32), iv, sealed.digest)).rejects.toThrow();
    }
    // The refused file left nothing behind, neither under its own name nor as an unverified
    // temporary one.
    expect((await fileSystem.list(fileSystem.folders.temporary)).map(({ name }) => name).sort()).toEqual([
      'opened',
      'plain',
      'sealed0',
      'sealed1',
    ]);
  },
);
