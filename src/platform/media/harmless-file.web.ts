import { withLoadedPicture } from './loaded-picture.web';
import { LARGEST_DRAWING, simpleDrawing } from './simple-drawing.web';

/** What a browser shows in a tab of its own without running anything, by the first bytes. */
const TYPES: [string, RegExp][] = [
  ['image/png', /^\x89PNG/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8/],
  ['image/webp', /^RIFF....WEBP/s],
  ['image/avif', /^....ftypavi[fs]/s],
  ['image/heic', /^....ftyp(hei|mif1)/s],
  ['image/bmp', /^BM/],
  ['video/mp4', /^....ftyp/s],
  ['video/webm', /^.E\xdf\xa3/s],
];
const LONGEST_SIDE = 2048;

/**
 * The file as views may load it. Anybody can open what a view shows in a tab of its own, where it could read all that this page can. So
 * its name doesn't say what it is, and of a drawing, which may hold scripts, there is only the picture.
 */
export async function harmlessFile(file: Blob): Promise<Blob> {
  const beginning = String.fromCharCode(...new Uint8Array(await file.slice(0, 16).arrayBuffer()));
  const known = TYPES.find(([, pattern]) => pattern.test(beginning))?.[0];
  if (!known && file.type === 'image/svg+xml') {
    const drawing = simpleDrawing(await file.slice(0, LARGEST_DRAWING + 1).text());
    if (!drawing) throw new Error('This drawing would hold up the page.');
    return withLoadedPicture(new Blob([drawing], { type: file.type }), drawn);
  }
  return file.slice(0, file.size, known ?? 'application/octet-stream');
}

async function drawn(picture: HTMLImageElement): Promise<Blob> {
  const { naturalWidth, naturalHeight } = picture;
  const scale = LONGEST_SIDE / Math.max(naturalWidth, naturalHeight, 1);
  const canvas = new OffscreenCanvas(Math.max(1, naturalWidth * scale), Math.max(1, naturalHeight * scale));
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob();
}
