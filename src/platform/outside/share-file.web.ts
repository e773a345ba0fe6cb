import { documents } from './documents';
import type { ShareFile } from './share-file.types';

/** The browser goes on reading the file after it was told to save it. */
const READ_MS = 10_000;

export const shareFile: ShareFile = async (file) => {
  await documents.save(file);
  await new Promise((done) => setTimeout(done, READ_MS));
};
