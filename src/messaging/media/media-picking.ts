import type { ChatMedia } from '@/chat/chat-message';
import { getFileExtension } from '@/chat/file-types';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { NotNow } from '@/platform/basics/not-now';
import { addressOfFile, pathOfFile } from '@/platform/files/file-address';
import { fileSystem } from '@/platform/files/file-system';
import { mediaStorage } from '@/platform/media/media-storage';
import type { PickedAsset, PickedDocument } from '@/platform/media/pickers.types';
import { pictures } from '@/platform/media/pictures';
import type { PictureSize } from '@/platform/media/pictures.types';
import { videos } from '@/platform/media/videos';
import { MediaProcessingService, refuseTooLarge } from './media-processing';

const PICTURES = ['jpg', 'jpeg', 'png', 'gif', 'webp'];
const VIDEOS = ['mp4', 'mov', 'avi', 'wmv'];
const USUAL_VIDEO = { width: 1920, height: 1080 };

async function sizeOf({ uri, width, height }: PickedAsset, kind: 'image' | 'video' | 'file'): Promise<Partial<PictureSize>> {
  if ((width && height) || kind === 'file') return { width, height };
  try {
    return await (kind === 'video' ? videos.describe(pathOfFile(uri)) : pictures.sizeOf(pathOfFile(uri)));
  } catch (failure) {
    log.warn('MediaPickerUtil: Could not read the dimensions:', failure);
    return kind === 'video' ? USUAL_VIDEO : {};
  }
}

/** An attachment out of what was picked or taken. It is copied and no more: whatever makes it quick to send waits until it is sent. */
export async function createInstantMediaPreview(asset: PickedAsset): Promise<ChatMedia> {
  const { uri, fileName = '', type } = asset;
  if (!uri) throw new Error('Asset URI is required');
  const size = asset.fileSize || ((await fileSystem.sizeOf(pathOfFile(uri))) ?? 0);
  refuseTooLarge(size);
  const extension = getFileExtension(fileName);
  const kind =
    type?.startsWith('image/') || PICTURES.includes(extension)
      ? 'image'
      : type?.startsWith('video/') || VIDEOS.includes(extension)
        ? 'video'
        : 'file';
  const id = newId();
  const name = `${id}.${extension || (kind === 'video' ? 'mp4' : 'jpg')}`;
  const { senderPaths } = await mediaStorage.getStoragePaths();
  const target = `${{ image: senderPaths.images, video: senderPaths.videos, file: senderPaths.files }[kind]}/${name}`;
  const copying = fileSystem.copy(pathOfFile(uri), target).then(
    () => addressOfFile(target),
    (failure) => {
      log.warn('MediaPickerUtil: Failed to copy to persistent storage, using original URI as fallback:', failure);
      return uri;
    },
  );
  const [url, { width, height }] = await Promise.all([copying, sizeOf(asset, kind)]);
  return {
    id,
    name,
    url,
    type: type || { image: 'image/jpeg', video: 'video/mp4', file: 'application/octet-stream' }[kind],
    size,
    status: 'pending',
    // The picker's own address may be gone by the time the message leaves.
    metadata: { isProcessed: false, originalUri: url, ...(width && height && { width, height, aspectRatio: width / height }) },
  };
}

/** In the order of the assets. Fails when one of them can't be taken. */
export const createInstantMediaPreviews = (assets: PickedAsset[]) => Promise.all(assets.map(createInstantMediaPreview));

async function processDocument({ uri, name = 'Unknown File', type = 'application/octet-stream' }: PickedDocument): Promise<ChatMedia> {
  const stored = await MediaProcessingService.processPickedMedia(uri, name, type).catch((failure) => {
    if (!(failure instanceof NotNow)) throw failure;
  });
  // It is made smaller when it is sent.
  if (!stored) return { ...(await createInstantMediaPreview({ uri, fileName: name, type })), name };
  const { width, height, thumbnailPath } = stored;
  return {
    id: stored.mediaId,
    name: stored.originalName,
    url: stored.filePath,
    type: stored.mimeType,
    size: stored.compressedSize,
    status: 'pending',
    metadata: { ...(width && { width }), ...(height && { height }), ...(thumbnailPath && { thumbnailPath }) },
  };
}

/** One after the other, in their order: they may be large. Fails when one of them can't be taken. */
export async function processDocuments(documents: PickedDocument[]): Promise<ChatMedia[]> {
  const items: ChatMedia[] = [];
  for (const document of documents) items.push(await processDocument(document));
  return items;
}
