/*
 * Turns sealing and opening into named orders for file work, with the arguments in the order of
 * the signature and progress passed along beside them.
 */
import { orderFileWork } from '../disk/file-work.web';
import type { FileCipher, SealedFile } from './file-cipher.types';

export const fileCipher: FileCipher = {
  seal: async (from, to, key, iv, onProgress) =>
    (await orderFileWork({ name: 'seal', given: [from, to, key, iv] }, onProgress)) as SealedFile,
  open: async (from, to, key, iv, digest, onProgress) =>
    void (await orderFileWork({ name: 'open', given: [from, to, key, iv, digest] }, onProgress)),
};
