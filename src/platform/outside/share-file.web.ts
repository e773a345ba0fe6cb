import { documents } from './documents';
import type { ShareFile } from './share-file.types';

/** The browser reads the file after it was told to save it, and some ask their person first. */
const READ_MS = 60_000;

export const shareFile: ShareFile = async (file) => {
  await documents.save(file);
  await new Promise((done) => setTimeout(done, READ_MS));
};
