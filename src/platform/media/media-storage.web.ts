/*
 * Keeps media below the documents folder of the browser's file system, and takes a file to be
 * there when its size can be told.
 */
import { pathOfFile } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import { privatePaths } from './media-folders';
import type { MediaStorage } from './media-storage.types';

export const mediaStorage: MediaStorage = {
  getStoragePaths: async () => privatePaths(`${fileSystem.folders.documents}/media`),
  scanMediaFile: async () => {},
  findFile: async (address) => ((await fileSystem.sizeOf(pathOfFile(address))) === undefined ? undefined : address),
};
