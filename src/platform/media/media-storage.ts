/*
 * Decides where media lie and finds a file again by an address that was kept earlier. The folders
 * come from the native module, or from a fallback when it is missing or fails, and are then held
 * for later calls. `findFile` goes from an iOS bookmark to an Android content address to the path
 * on disk, and on iOS at last to the same path below the app's present folder. Module calls that
 * fail on the way are logged and count as no answer.
 */
import { requireOptionalNativeModule } from 'expo';
import { Platform } from 'react-native';
import { log } from '../basics/log';
import { singleFlight } from '../basics/single-flight';
import { addressOfFile, pathOfFile } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import { pathsOf, privatePaths } from './media-folders';
import type { FileHints, MediaStorage, MediaStorageInfo, MediaStorageModule, MediaStoragePaths } from './media-storage.types';

const module = requireOptionalNativeModule<MediaStorageModule>('MediaStorageModule');
const isIos = Platform.OS === 'ios';
const { documents, library } = fileSystem.folders;

/** Where the module would put things, when it can't say so. */
const usualFolders = (): MediaStorageInfo => {
  const [root, images, videos, audio, files] = isIos
    ? [`${documents}/Mivra/Media`, 'Mivra Images', 'Mivra Videos', 'Mivra Audio', 'Mivra Documents']
    : ['/storage/emulated/0', 'Pictures/Mivra', 'Movies/Mivra', 'Music/Mivra', 'Download/Mivra'];
  return {
    imagesPath: `${root}/${images}`,
    videosPath: `${root}/${videos}`,
    audioPath: `${root}/${audio}`,
    documentsMediaPath: `${root}/${files}`,
  };
};

async function askForPaths(): Promise<MediaStoragePaths> {
  if (!module?.getStorageInfo) {
    log.warn('MediaPathsService: MediaStorageModule not available, using internal storage fallback');
    return privatePaths(`${library}/media`);
  }
  try {
    return pathsOf(await module.getStorageInfo());
  } catch (failure) {
    log.warn('MediaPathsService: Failed to get MediaStorageModule paths, using fallback:', failure);
    // These folders name none for sent files, so `pathsOf` uses the same ones for sent and
    // received media.
    return pathsOf(usualFolders());
  }
}

let held: MediaStoragePaths | undefined;
const getStoragePaths = singleFlight(async () => {
  // The first answer stays for as long as the app runs, even if it is a fallback.
  held ??= await askForPaths();
  return held;
});

async function scanMediaFile(path: string, mimeType: string) {
  if (isIos) return;
  await module?.scanMediaFile?.(path, mimeType).catch((failure) => log.warn('Failed to scan media file:', failure));
}

/** iOS gives the app another folder with each update: the same file lies below the new one. */
async function underPresentFolder(path: string): Promise<string | undefined> {
  // The lookahead passes over a folder whose name comes again further on: in
  // `/a/Documents/b/Documents/c.jpg` the second one counts, which leaves `c.jpg`.
  const found = /\/(Documents|Library|tmp)\/(?!.*\/\1\/)(.*)$/.exec(path);
  if (!found) return undefined;
  // With `documents` at `/new/Documents`, an old `/old/Library/media/a.jpg` becomes
  // `/new/Library/media/a.jpg`.
  const moved = `${documents.replace('/Documents', '')}/${found[1]}/${found[2]}`;
  return (await fileSystem.sizeOf(moved)) === undefined ? undefined : addressOfFile(moved);
}

const decoded = (path: string) => {
  try {
    return decodeURIComponent(path);
  } catch (failure) {
    log.warn('[MediaFileUtils] Error decoding file path:', failure);
    return path;
  }
};

async function findFile(address: string, { bookmarkData, hasPersistentPermission, isProcessed, isOwn }: FileHints) {
  if (isIos && bookmarkData && !isProcessed) {
    const answer = await module?.resolveBookmark?.(String(bookmarkData)).catch((failure) => {
      log.warn('[MediaFileUtils] Error during iOS bookmark resolution:', failure);
      return null;
    });
    // That the file is gone is an answer too and ends the search; null goes on to the address.
    if (answer) return answer.exists ? addressOfFile(answer.path) : undefined;
  }
  if (address.startsWith('content://')) {
    if (isIos) return undefined;
    const told = (text: string) => (failure: unknown) => void log.warn(text, failure);
    const isValid = hasPersistentPermission
      ? await module?.validateContentUri?.(address).catch(told('[MediaFileUtils] Error validating Android content URI:'))
      : undefined;
    // Still undefined when no lasting permission was noted, the module lacks the check or the
    // check failed: then the size decides.
    if (isValid !== undefined) return isValid ? address : undefined;
    // The app's own file is taken to be there without a look; 0 merely differs from undefined.
    const size = isOwn ? 0 : await fileSystem.sizeOf(address).catch(told('[MediaFileUtils] Basic Android content URI validation failed:'));
    return size === undefined ? undefined : address;
  }
  const path = decoded(pathOfFile(address));
  // Looked up by the decoded path, but given back as it came.
  if ((await fileSystem.sizeOf(path)) !== undefined) return address;
  return isIos ? underPresentFolder(path) : undefined;
}

export const mediaStorage: MediaStorage = { getStoragePaths, scanMediaFile, findFile };
