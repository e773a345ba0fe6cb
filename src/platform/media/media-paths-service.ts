import { log } from '../basics/log';
import { singleFlight } from '../basics/single-flight';
import { innerPaths, pathsOf } from './media-folders';
import type { MediaPaths, MediaStoragePaths } from './media-storage.types';
import { MediaStorageService } from './media-storage-service';

/** Whatever the module fails with: the scripts themselves can write to the app's own folders alone. */
const askForPaths = () =>
  MediaStorageService.getStorageInfo().then(pathsOf, (failure) => {
    log.warn('MediaPathsService: Failed to get MediaStorageModule paths, using fallback:', failure);
    return innerPaths();
  });

let held: MediaStoragePaths | undefined;

export const MediaPathsService: MediaPaths = {
  getStoragePaths: singleFlight(async () => {
    held ??= await askForPaths();
    return held;
  }),
  getCachedStoragePaths: () => held,
};
