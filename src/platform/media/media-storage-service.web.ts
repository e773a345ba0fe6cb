import type { MediaStorage } from './media-storage.types';

/** A browser's files are nobody else's. */
export const MediaStorageService: Pick<MediaStorage, 'scanMediaFile'> = { scanMediaFile: async () => {} };
