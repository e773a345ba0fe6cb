/*
 * Finds out whether a media item's file can still be had, and under which address. A bookmark that
 * isn't processed yet is asked first, then a content address is checked, and anything else is
 * looked up on disk. `find` gives an address or undefined, which `checkLocalFileExists` turns into
 * `exists` and `path`.
 */
import { Platform } from 'react-native';
import { log } from '../basics/log';
import { addressOfFile, pathOfFile } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import type { CheckLocalFile, LocalMedia } from './media-storage.types';
import { MediaStorageService } from './media-storage-service';

const isIos = Platform.OS === 'ios';

const decoded = (path: string) => {
  try {
    return decodeURIComponent(path);
  } catch (failure) {
    log.warn('[MediaFileUtils] Error decoding file path:', failure);
    return path;
  }
};

/** A file of another app, which Android lends. */
async function isStillLent(address: string, hasPersistentPermission: unknown, isOwn: boolean): Promise<boolean> {
  if (hasPersistentPermission) return MediaStorageService.validateContentUri(address);
  if (isOwn) return true;
  const size = await fileSystem
    .sizeOf(address)
    .catch((failure) => void log.warn('[MediaFileUtils] Basic Android content URI validation failed:', failure));
  return size !== undefined;
}

async function find({ url, metadata }: LocalMedia, isOwn: boolean): Promise<string | undefined> {
  const { bookmarkData, hasPersistentPermission, isProcessed } = metadata ?? {};
  if (!url) return undefined;
  const answer = bookmarkData && !isProcessed ? await MediaStorageService.resolveBookmark(String(bookmarkData)) : undefined;
  // An answer settles it, even one that says the file is gone; only without an answer does the url
  // count.
  if (answer) return answer.exists ? addressOfFile(answer.path) : undefined;
  if (url.startsWith('content://')) return !isIos && (await isStillLent(url, hasPersistentPermission, isOwn)) ? url : undefined;
  const path = decoded(pathOfFile(url));
  // The decoded path serves the lookup alone: the caller gets the url back as it came.
  return (await fileSystem.sizeOf(path)) === undefined ? undefined : url;
}

export const checkLocalFileExists: CheckLocalFile = async (item, isOwn = false) => {
  const path = await find(item, isOwn);
  return { exists: path !== undefined, path };
};
