/*
 * Gives the app's own folders without asking anybody, so the cached paths are there from the
 * start.
 */
import { innerPaths } from './media-folders';
import type { MediaPaths } from './media-storage.types';

export const MediaPathsService: MediaPaths = { getStoragePaths: async () => innerPaths(), getCachedStoragePaths: innerPaths };
