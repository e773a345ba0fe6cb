/*
 * Looks a file up by its url in the browser's file system; an empty or missing url counts as no
 * file.
 */
import { pathOfFile } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import type { CheckLocalFile } from './media-storage.types';

export const checkLocalFileExists: CheckLocalFile = async ({ url }) => {
  const exists = Boolean(url) && (await fileSystem.sizeOf(pathOfFile(url ?? ''))) !== undefined;
  return exists ? { exists, path: url ?? undefined } : { exists };
};
