import { Platform } from 'react-native';
import { log } from '../basics/log';
import { singleFlight } from '../basics/single-flight';
import { fileSystem } from '../disk/file-system';
import { pathsOf, privatePaths } from './media-folders';
import type { MediaPaths, MediaStorageInfo, MediaStoragePaths } from './media-storage.types';
import { mediaStorageModule } from './media-storage-module';

const { documents, library } = fileSystem.folders;

/** Where the module would put things, when it can't say so. */
const usualFolders = (): MediaStorageInfo => {
  const [root, images, videos, audio, files] =
    Platform.OS === 'ios'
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
  if (!mediaStorageModule?.getStorageInfo) {
    log.warn('MediaPathsService: MediaStorageModule not available, using internal storage fallback');
    return privatePaths(`${library}/media`);
  }
  try {
    return pathsOf(await mediaStorageModule.getStorageInfo());
  } catch (failure) {
    log.warn('MediaPathsService: Failed to get MediaStorageModule paths, using fallback:', failure);
    return pathsOf(usualFolders());
  }
}

let held: MediaStoragePaths | undefined;

export const MediaPathsService: MediaPaths = {
  getStoragePaths: singleFlight(async () => {
    held ??= await askForPaths();
    return held;
  }),
  getCachedStoragePaths: () => held,
};
