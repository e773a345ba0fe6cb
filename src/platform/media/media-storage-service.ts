/*
 * Wraps the native media module, so that callers needn't know which system they run on or which
 * methods it has. Saving a file and asking for the folders throw when the module can't do it.
 * Scanning, checking an address and the bookmark calls log a failure instead and give a plain
 * answer. `getMediaFolderPath` builds on `getStorageInfo` and fails with it.
 */
import { requireOptionalNativeModule } from 'expo';
import { Platform } from 'react-native';
import { log } from '../basics/log';
import type { MediaStorage, MediaStorageModule } from './media-storage.types';

const module = requireOptionalNativeModule<MediaStorageModule>('MediaStorageModule');

const isIos = Platform.OS === 'ios';
/**
 * Logs and gives undefined, so that the fallback behind a `.catch` takes over.
 */
const told = (complaint: string) => (failure: unknown) => void log.warn(complaint, failure);

export const MediaStorageService: MediaStorage = {
  async saveToMediaFolder(address, name, kind) {
    if (isIos && module?.saveToiOSMediaFolder) return module.saveToiOSMediaFolder(address, name, kind);
    if (!isIos && module?.saveToAndroidMediaFolder) return module.saveToAndroidMediaFolder(address, name, kind);
    throw new Error(`MediaStorage not supported on platform: ${Platform.OS}`);
  },
  async getStorageInfo() {
    if (!module?.getStorageInfo) throw new Error('getStorageInfo not available');
    return module.getStorageInfo();
  },
  async scanMediaFile(path, mimeType) {
    if (!isIos) await module?.scanMediaFile?.(path, mimeType).catch(told('Failed to scan media file:'));
  },
  validateContentUri: async (address) =>
    (await module?.validateContentUri?.(address).catch(told('Failed to validate content URI:'))) ?? false,
  async resolveBookmark(bookmark) {
    // `||` turns both the false of another system and a null from the module into undefined.
    return (isIos && (await module?.resolveBookmark?.(bookmark).catch(told('Failed to resolve bookmark:')))) || undefined;
  },
  async createBookmark(path) {
    return (isIos && (await module?.createBookmark?.(path).catch(told('Failed to create bookmark:')))) || undefined;
  },
  // A failure of the module reaches the caller here; 'SUCCESS' stands in for a missing method or
  // an empty answer.
  takePersistableUriPermission: async (address) => (await module?.takePersistableUriPermission?.(address)) ?? 'SUCCESS',
  checkDirectoryExists: async () => (await module?.checkDirectoryExists?.()) ?? false,
  async getMediaFolderPath(kind) {
    const info = await MediaStorageService.getStorageInfo();
    if (kind === 'image') return info.imagesSentPath || info.imagesPath;
    if (kind === 'video') return info.videosSentPath || info.videosPath;
    if (kind === 'audio') return info.audioSentPath || info.audioPath;
    // Any other kind, 'document' among them, gives undefined.
    return kind === 'file' ? info.documentsSentPath || info.documentsMediaPath : undefined;
  },
};
