import type { ChatMedia } from '@/chat/chat-message';
import { localPathsOf } from '@/data/schema/attachment-metadata';
import { log } from '@/platform/basics/log';
import { fileSystem } from '@/platform/disk/file-system';
import { MediaPathsService } from '@/platform/media/media-paths-service';

/** Removes the copies that were made of something to be sent, once it isn't. What was picked stays where it was. Never fails. */
export async function removeUnsent(item: ChatMedia) {
  try {
    const folders = Object.values((await MediaPathsService.getStoragePaths()).senderPaths);
    for (const path of new Set(localPathsOf(item)))
      if (folders.some((folder) => path.startsWith(`${folder}/`)) && !path.includes('/..')) await fileSystem.remove(path);
  } catch (failure) {
    log.warn('What wasn’t sent may still be here:', failure);
  }
}
