import { toBase64 } from './base64';
import { fileSystem } from './file-system';

/** A multiple of 3, so that the texts of the pieces join without a padding in between. */
const SLICE = 3 << 18;

export const base64Length = (size: number) => Math.ceil(size / 3) * 4;

export async function* base64Pieces(path: string): AsyncGenerator<string> {
  const file = await fileSystem.open(path);
  try {
    for (let left = file.size; left > 0; ) {
      const bytes = await file.read(Math.min(SLICE, left));
      if (bytes.length < Math.min(SLICE, left)) throw new Error('The file became shorter while it was read.');
      left -= bytes.length;
      yield toBase64(bytes);
    }
  } finally {
    await file.close();
  }
}
