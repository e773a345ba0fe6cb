import { toBase64 } from '../crypto/base64';
import { fileSystem } from '../disk/file-system';

export const base64Length = (size: number) => Math.ceil(size / 3) * 4;

/** Slices of a multiple of 3 bytes, so that their texts join without a padding in between. */
export async function* base64Pieces(path: string, slice: number, files = fileSystem): AsyncGenerator<string> {
  const file = await files.open(path);
  const memory = new Uint8Array(slice);
  try {
    for (let left = file.size; left > 0; ) {
      const bytes = await file.read(Math.min(slice, left), memory);
      if (bytes.length < Math.min(slice, left)) throw new Error('The file became shorter while it was read.');
      left -= bytes.length;
      yield toBase64(bytes);
    }
  } finally {
    await file.close();
  }
}
