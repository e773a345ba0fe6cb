import type { ChatMedia } from '@/chat/chat-message';
import { log } from '@/platform/basics/log';
import { addressOfFile, pathOfFile, uriOf } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { innerPaths, keepInside } from '@/platform/media/media-folders';
import { MediaPathsService } from '@/platform/media/media-paths-service';
import type { MediaKind } from '@/platform/media/media-storage.types';
import { MediaStorageService } from '@/platform/media/media-storage-service';

const isInside = (path: string, folder: string) => Boolean(folder) && path.startsWith(`${folder}/`) && !/(^|\/)\.\.?(\/|$)/.test(path);

/** Whether the file lies where only what was received does. A phone's gallery may not have been there when it came. */
export async function isReceived(address: string): Promise<boolean> {
  const { receiverPaths } = await MediaPathsService.getStoragePaths();
  const folders = [receiverPaths, innerPaths().receiverPaths].flatMap((paths) => Object.values(paths));
  return [...folders, `${fileSystem.folders.caches}/audio`].some((folder) => isInside(pathOfFile(address), folder));
}

const kindOf = (type: string): MediaKind => {
  const [, kind = 'document'] = /^(image|video|audio)\//.exec(type) ?? [];
  return kind as MediaKind;
};

/** Puts a file where what was received lies, which the gallery shows. Gives its address there. */
export async function saveDecryptedFileForReceiver(path: string, name: string, { type }: Pick<ChatMedia, 'type'>): Promise<string> {
  const kind = kindOf(type);
  try {
    const target = await MediaStorageService.saveToMediaFolder(uriOf(path), name, kind);
    await MediaStorageService.scanMediaFile(target, type || 'application/octet-stream');
    return addressOfFile(target);
  } catch (failure) {
    log.warn('MediaStorageModule failed:', failure);
    return addressOfFile(await keepInside(path, name, kind));
  }
}
