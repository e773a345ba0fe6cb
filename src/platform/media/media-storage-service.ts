import { Platform } from 'react-native';
import { log } from '../basics/log';
import type { MediaStorage } from './media-storage.types';
import { mediaStorageModule } from './media-storage-module';

const told = (complaint: string) => (failure: unknown) => void log.warn(complaint, failure);

export const MediaStorageService: MediaStorage = {
  async scanMediaFile(path, mimeType) {
    if (Platform.OS === 'android') await mediaStorageModule?.scanMediaFile?.(path, mimeType).catch(told('Failed to scan media file:'));
  },
  validateContentUri: async (address) => mediaStorageModule?.validateContentUri?.(address).catch(told('Failed to validate content URI:')),
  async resolveBookmark(bookmark) {
    if (Platform.OS !== 'ios') return undefined;
    return (await mediaStorageModule?.resolveBookmark?.(bookmark).catch(told('Failed to resolve bookmark:'))) ?? undefined;
  },
};
