import { ImageManipulator, type ImageRef, SaveFormat } from 'expo-image-manipulator';
import { pathOfUri, uriOf } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import type { PictureSize, Pictures } from './pictures.types';

/** Lends the picture, fitted into that size. A large photo takes 50 MB, which nobody would clear away soon. */
async function withPicture<Result>(path: string, size: Partial<PictureSize>, use: (picture: ImageRef) => Result | Promise<Result>) {
  const context = ImageManipulator.manipulate(uriOf(path));
  try {
    const picture = await (size.width || size.height ? context.resize(size) : context).renderAsync();
    try {
      return await use(picture);
    } finally {
      picture.release();
    }
  } finally {
    context.release();
  }
}

export const pictures: Pictures = {
  areReadInFull: false,
  async shrink(from, to, most, quality) {
    const { width, height } = await pictures.sizeOf(from);
    const fitted = width > height ? { width: most } : { height: most };
    const saved = await withPicture(from, Math.max(width, height) > most ? fitted : {}, (picture) =>
      picture.saveAsync({ compress: quality, format: SaveFormat.JPEG }),
    );
    await fileSystem.move(pathOfUri(saved.uri), to);
    return { width: saved.width, height: saved.height };
  },
  sizeOf: (path) => withPicture(path, {}, ({ width, height }) => ({ width, height })),
};
