import type { ChatMedia } from '@/chat/chat-message';
import { log } from '@/platform/basics/log';
import { isLocalAddress, pathOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { mediaStorage } from '@/platform/media/media-storage';

/** Removes the copies that were made of something to be sent, once it isn't. What was picked stays where it was. Never fails. */
export async function removeUnsent({ url, metadata }: ChatMedia) {
  try {
    const folders = Object.values((await mediaStorage.getStoragePaths()).senderPaths);
    const paths = [url, metadata?.originalUri, metadata?.thumbnailPath].flatMap((place) =>
      typeof place === 'string' && isLocalAddress(place) ? pathOfFile(place) : [],
    );
    for (const path of new Set(paths))
      if (folders.some((folder) => path.startsWith(`${folder}/`)) && !path.includes('/..')) await fileSystem.remove(path);
  } catch (failure) {
    log.warn('What wasn’t sent may still be here:', failure);
  }
}
