/*
 * Files received media into the app's own folders in a browser, where no gallery has to be told of
 * them.
 */
import { pathOfUri } from '../disk/file-address';
import { keepInside } from './media-folders';
import type { MediaStorage } from './media-storage.types';

/** A browser's files are nobody else's. */
export const MediaStorageService: Pick<MediaStorage, 'saveToMediaFolder' | 'scanMediaFile'> = {
  saveToMediaFolder: (address, name, kind) => keepInside(pathOfUri(address), name, kind),
  scanMediaFile: async () => {},
};
