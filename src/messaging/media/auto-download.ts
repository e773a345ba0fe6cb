import { log } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';

/** Only "true" means on. */
export const MEDIA_AUTO_DOWNLOAD_ENABLED_KEY = '@settings/media_auto_download_enabled';

export const loadMediaAutoDownloadPreference = async (): Promise<boolean> => {
  try {
    return (await keyValue.read(MEDIA_AUTO_DOWNLOAD_ENABLED_KEY)) === 'true';
  } catch (failure) {
    log.warn('[MediaGrid] Failed to read media auto-download preference:', failure);
    return false;
  }
};
