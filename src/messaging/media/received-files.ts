import type { ChatMedia } from '@/chat/chat-message';
import { addressOfFile, pathOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { MediaPathsService } from '@/platform/media/media-paths-service';
import { MediaStorageService } from '@/platform/media/media-storage-service';

const isInside = (path: string, folder: string) => Boolean(folder) && path.startsWith(`${folder}/`) && !/(^|\/)\.\.?(\/|$)/.test(path);

/** Whether the file lies where only what was received does. */
export async function isReceived(address: string): Promise<boolean> {
  const { receiverPaths } = await MediaPathsService.getStoragePaths();
  const folders = [...Object.values(receiverPaths), `${fileSystem.folders.caches}/audio`];
  return folders.some((folder) => isInside(pathOfFile(address), folder));
}

/** Puts a file where what was received lies. Gives its address there. */
export async function saveDecryptedFileForReceiver(path: string, name: string, item: Pick<ChatMedia, 'type'>): Promise<string> {
  const target = `${await folderFor(item)}/${name}`;
  await fileSystem.move(path, target);
  await MediaStorageService.scanMediaFile(target, item.type || 'application/octet-stream');
  return addressOfFile(target);
}

async function folderFor({ type }: Pick<ChatMedia, 'type'>): Promise<string> {
  const { images, videos, audio, documents } = (await MediaPathsService.getStoragePaths()).receiverPaths;
  if (type.startsWith('image/')) return images;
  if (type.startsWith('video/')) return videos;
  return type.startsWith('audio/') ? audio : documents;
}
