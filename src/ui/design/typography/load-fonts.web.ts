import { log } from '@/platform/basics/log';
import { fontFiles } from './font-files';

const { 'Quelt-Italic': italic, ...upright } = fontFiles;

async function load(files: Record<string, string | number>) {
  const faces = Object.entries(files).map(([family, file]) => new FontFace(family, `url(${file})`));
  for (const face of faces) document.fonts.add(face);
  await Promise.all(faces.map((face) => face.load())).catch((failure) => log.warn('The fonts could not be loaded:', failure));
}

/** Begins before most of the app's code runs, so that the files come over the line meanwhile. Ends also when they don't come. */
export const fontsSettled = load(upright);
// No first screen has it.
void load({ 'Quelt-Italic': italic });
