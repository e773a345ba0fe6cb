/*
 * Shrinks pictures into JPEG files and measures them, rendering each one to learn its size.
 */
import { ImageManipulator, SaveFormat } from 'expo-image-manipulator';
import { fileSystem } from './file-system';
import type { Pictures } from './pictures.types';

const open = (path: string) => ImageManipulator.manipulate(/^[a-z]+:\/\//.test(path) ? path : `file://${encodeURI(path)}`);

export const pictures: Pictures = {
  async shrink(from, to, most, quality) {
    const { width, height } = await open(from).renderAsync();
    // With `most` at 1000, a 4000 × 3000 picture has scale 0.25 and becomes 1000 × 750; one of 800
    // × 600 has 1.25 and keeps its size, but is still saved as JPEG.
    const scale = most / Math.max(width, height);
    const changes = open(from);
    if (scale < 1) changes.resize(width > height ? { width: most } : { height: most });
    const saved = await (await changes.renderAsync()).saveAsync({ compress: quality, format: SaveFormat.JPEG });
    await fileSystem.move(decodeURI(saved.uri.replace(/^file:\/\//, '')), to);
    return { width: saved.width, height: saved.height };
  },
  async sizeOf(path) {
    const { width, height } = await open(path).renderAsync();
    return { width, height };
  },
};
