import { Readable } from 'node:stream';
import { fileSystem } from '../disk/file-system';
import type { MakeUploadBody } from './upload-body.types';
import { base64Length, base64Pieces } from './upload-pieces';

/** Texts of this size are cleared away as soon as they are sent; larger ones gather. */
const SLICE = 3 << 14;

export const makeUploadBody: MakeUploadBody = async (before, path, after) => {
  async function* pieces() {
    yield before;
    yield* base64Pieces(path, SLICE);
    yield after;
  }
  const data = Readable.from(pieces(), { objectMode: false });
  const size = Buffer.byteLength(before + after) + base64Length((await fileSystem.sizeOf(path)) ?? 0);
  return { data, size, discard: async () => void data.destroy() };
};
