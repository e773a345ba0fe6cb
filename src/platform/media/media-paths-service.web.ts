import { fileSystem } from '../disk/file-system';
import { privatePaths } from './media-folders';
import type { MediaPaths } from './media-storage.types';

const paths = () => privatePaths(`${fileSystem.folders.documents}/media`);

export const MediaPathsService: MediaPaths = { getStoragePaths: async () => paths(), getCachedStoragePaths: paths };
