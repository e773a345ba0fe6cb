import { log } from '@/platform/basics/log';
import { fontFiles } from './font-files';

const { 'Quelt-Italic': italic, ...upright } = fontFiles;

async function load(files: Record<string, string | number>) {
  const faces = Object.entries(files).map(([family, file]) => new FontFace(family, `url(${file})`));
  for (const face of faces) document.fonts.add(face);
  await Promise.all(faces.map((face) => face.load())).catch((failure) => log.warn('The fonts could not be loaded:', failure));
}

/** Starts as soon as this module is loaded, so that the fonts download while the rest of the app starts. Resolves also when they fail. */
export const fontsSettled = load(upright);
// Loaded apart, since the first screen doesn't wait for it.
void load({ 'Quelt-Italic': italic });
