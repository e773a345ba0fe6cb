import { events } from '../basics/events';
import { log } from '../basics/log';
import { uriOf } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import { keyValue } from '../storage/key-value';
import { savePhotoLibraryCopy } from './photo-library';

const OPEN = 'cameraIsOpen';
/** Where the camera puts what it takes for the app, which then fetches it from there. */
const folder = `${fileSystem.folders.caches}/ImagePicker`;
const taken = async () => (await fileSystem.list(folder)).flatMap(({ name, size }) => (size ? [name] : []));

/** An Android phone that is short of memory ends the app while its camera is open: what lay there before tells what was taken since. */
export async function whileCameraIsOpen<Result>(use: () => Promise<Result>): Promise<Result> {
  const note = async () => keyValue.write(OPEN, JSON.stringify(await taken()));
  await note().catch((failure) => log.warn('What is taken now ends with the app:', failure));
  try {
    return await use();
  } finally {
    void keyValue.remove(OPEN).catch(() => {});
  }
}

/** Puts what was taken when the app was ended among the person's photos, as everything that they take. */
export async function keepLeftPictures() {
  const noted = await keyValue.read(OPEN);
  if (!noted) return;
  await keyValue.remove(OPEN);
  const before: string[] = JSON.parse(noted);
  const left = (await taken()).filter((name) => !before.includes(name));
  for (const name of left) savePhotoLibraryCopy(uriOf(`${folder}/${name}`));
  if (left.length) events.emit('toast', 'Your phone closed Mivra while the camera was open. What you took is among your photos.');
}
