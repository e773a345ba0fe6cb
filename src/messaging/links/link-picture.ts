import { newId } from '@/platform/basics/ids';
import { toBase64 } from '@/platform/crypto/base64';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { fileSystem } from '@/platform/disk/file-system';
import { measuresOf } from '@/platform/media/picture-measures';
import { pictures } from '@/platform/media/pictures';
import { readInTurn } from './open-graph';

const MOST_PIXELS = 160;
/** What no page's picture needs takes a gigabyte to unpack, whatever the file's size. */
const MOST_POINTS = 4096 ** 2;

/**
 * A small copy of a page's picture, as an address that holds all of it. The picture's own address would be opened each time it is seen,
 * and tell its site who sees it.
 */
export async function copyLinkPicture(address: string): Promise<string | undefined> {
  const { status, contentType, bytes, isWhole } = await readInTurn(address);
  if (status !== 200 || !isWhole || !/^image\/(gif|jpeg|png|webp)\b/.test(contentType)) return undefined;
  const { width, height } = measuresOf(bytes) ?? { width: 0, height: 0 };
  if (!width || !height || width * height > MOST_POINTS) return undefined;
  const [large, small] = [`${fileSystem.folders.temporary}/link-${newId()}`, `${fileSystem.folders.temporary}/link-${newId()}`];
  try {
    const file = await fileSystem.create(large);
    await file.write(bytes as Bytes);
    await file.close();
    await pictures.shrink(large, small, MOST_PIXELS, 0.8);
    const shrunk = await fileSystem.open(small);
    const copy = await shrunk.read(shrunk.size);
    await shrunk.close();
    return `data:image/jpeg;base64,${toBase64(copy)}`;
  } finally {
    await Promise.all([fileSystem.remove(large), fileSystem.remove(small)]);
  }
}
