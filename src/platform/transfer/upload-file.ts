import { newId } from '../basics/ids';
import type { Bytes } from '../crypto/crypto.types';
import { fileSystem } from '../disk/file-system';
import type { OnShare } from '../disk/file-system.types';
import { base64Length, base64Pieces } from './upload-pieces';

/** Large slices, since every write costs a call to the native side. */
const SLICE = 3 << 18;

const means = { files: fileSystem, encode: (text: string): Bytes => new TextEncoder().encode(text) };

/** Writes the body to a working file: the system sends that on its own. */
export async function writeUploadFile(
  before: string,
  path: string,
  after: string,
  onProgress: OnShare = () => {},
  { files, encode } = means,
) {
  const length = base64Length((await files.sizeOf(path)) ?? 0);
  const target = `${files.folders.temporary}/upload-${newId()}`;
  const file = await files.create(target);
  const write = (text: string) => file.write(encode(text));
  let written = 0;
  try {
    await write(before);
    for await (const piece of base64Pieces(path, SLICE, files)) {
      await write(piece);
      written += piece.length;
      onProgress(written / length);
    }
    await write(after);
  } catch (failure) {
    await file.discard();
    throw failure;
  }
  await file.close();
  return { target, size: encode(before + after).length + length };
}
