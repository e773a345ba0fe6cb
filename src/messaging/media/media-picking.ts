import type { ChatMedia } from '@/chat/chat-message';
import { getFileExtension } from '@/chat/file-types';
import { events } from '@/platform/basics/events';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { NotNow } from '@/platform/basics/not-now';
import { addressOfFile, pathOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import type { OnShare } from '@/platform/disk/file-system.types';
import { MediaPathsService } from '@/platform/media/media-paths-service';
import type { PickedAsset, PickedDocument } from '@/platform/media/pickers.types';
import { pictures } from '@/platform/media/pictures';
import type { PictureSize } from '@/platform/media/pictures.types';
import { videos } from '@/platform/media/videos';
import { MediaProcessingService, nameOf, PICTURE, refuseUnusable, THUMBNAIL } from './media-processing';
import { copyWithoutPlace } from './without-place';

const PICTURES = ['jpg', 'jpeg', 'png', 'gif', 'webp', 'heic', 'heif'];
const VIDEOS = ['mp4', 'mov', 'avi', 'wmv'];
const ANY_TYPE = 'application/octet-stream';
const USUAL_VIDEO = { width: 1920, height: 1080 };

/** A video that can't be read has the usual shape. */
async function getVideoDimensions(uri: string): Promise<PictureSize> {
  try {
    const { width, height } = await videos.describe(pathOfFile(uri));
    if (width && height) return { width, height };
    log.warn('MediaPickerUtil: Video metadata missing width/height, using 16:9 fallback');
  } catch (failure) {
    log.warn('MediaPickerUtil: Could not get video metadata, using 16:9 fallback:', failure);
  }
  return USUAL_VIDEO;
}

/** Nothing for a photo that this device can't draw. */
async function sizeOf({ uri, width, height }: PickedAsset, kind: 'image' | 'video' | 'file'): Promise<Partial<PictureSize> | undefined> {
  if ((width && height) || kind === 'file') return { width, height };
  if (kind === 'video') return getVideoDimensions(uri);
  return pictures.sizeOf(pathOfFile(uri)).catch((failure) => {
    log.warn('MediaPickerUtil: Could not read the dimensions:', failure);
    return undefined;
  });
}

/** A small picture of a large photo, where views would read the whole one. */
async function smallPicture(photo: string, { width = 0, height = 0 }: Partial<PictureSize>, target: string) {
  if (!pictures.areReadInFull || Math.max(width, height) <= PICTURE.most) return undefined;
  try {
    await pictures.shrink(photo, target, THUMBNAIL.most, THUMBNAIL.quality);
    return addressOfFile(target);
  } catch (failure) {
    log.warn('MediaPickerUtil: A photo goes without a small picture until it is sent:', failure);
    return undefined;
  }
}

/**
 * An attachment out of what was picked or taken. It is copied and no more: whatever makes it quick to send waits until it is sent. Fails
 * where it can't be copied: the picker's own address may be gone by the time the message leaves.
 */
export async function createInstantMediaPreview(asset: PickedAsset, onProgress?: OnShare): Promise<ChatMedia> {
  const { uri, fileName = '', type } = asset;
  if (!uri) throw new Error('Asset URI is required');
  const size = asset.fileSize || ((await fileSystem.sizeOf(pathOfFile(uri))) ?? 0);
  const extension = getFileExtension(fileName);
  const looksLike =
    type?.startsWith('image/') || PICTURES.includes(extension)
      ? 'image'
      : type?.startsWith('video/') || VIDEOS.includes(extension)
        ? 'video'
        : 'file';
  refuseUnusable(size, fileName, looksLike === 'image');
  const dimensions = await sizeOf(asset, looksLike);
  const kind = dimensions ? looksLike : 'file';
  if (!dimensions) events.emit('toast', `“${fileName}” can’t be shown here, so it is sent as a file.`);
  const { width, height } = dimensions ?? {};
  const id = newId();
  const name = `${id}.${extension || (kind === 'video' ? 'mp4' : 'jpg')}`;
  const { senderPaths } = await MediaPathsService.getStoragePaths();
  const target = `${{ image: senderPaths.images, video: senderPaths.videos, file: senderPaths.files }[kind]}/${name}`;
  await copyWithoutPlace(pathOfFile(uri), target, onProgress);
  const url = addressOfFile(target);
  const thumbnailPath =
    kind === 'image' ? await smallPicture(target, { width, height }, `${senderPaths.thumbnails}/${id}_small.jpg`) : undefined;
  return {
    id,
    // A photo's file has a name that tells nobody anything.
    name: (kind === 'file' && fileName) || name,
    url,
    type: (dimensions && type) || { image: 'image/jpeg', video: 'video/mp4', file: ANY_TYPE }[kind],
    size,
    status: 'pending',
    metadata: {
      isProcessed: false,
      originalUri: url,
      ...(thumbnailPath && { thumbnailPath }),
      ...(width && height && { width, height, aspectRatio: width / height }),
    },
  };
}

/** An attachment out of a document, made ready to be sent at once. */
export async function processDocumentToChatMedia(document: PickedDocument, onProgress: OnShare = () => {}): Promise<ChatMedia> {
  const { uri, name = 'Unknown File', type = ANY_TYPE } = document;
  if (!uri) throw new Error('Document URI is required');
  const stored = await MediaProcessingService.processPickedMedia(uri, name, type, (percent) => onProgress(percent / 100)).catch(
    (failure) => {
      if (!(failure instanceof NotNow)) throw failure;
    },
  );
  // It is made smaller when it is sent.
  if (!stored) return { ...(await createInstantMediaPreview({ uri, fileName: name, type }, onProgress)), name };
  const { width, height, thumbnailPath, duration, waveform } = stored;
  return {
    id: stored.mediaId,
    name: nameOf(stored, type),
    url: stored.filePath,
    // A photo that can't be drawn here is a file.
    type: stored.mimeType.startsWith('image/') && !width ? ANY_TYPE : stored.mimeType,
    size: stored.compressedSize,
    status: 'pending',
    metadata: {
      ...(width && { width }),
      ...(height && { height }),
      ...(thumbnailPath && { thumbnailPath }),
      ...(duration && { duration }),
      ...(waveform && { waveform }),
    },
  };
}

/** All of them at once; none when one can't be taken. Whoever shows them as they come uses `pickedAsset`. @public */
export const createInstantMediaPreviews = (assets: PickedAsset[]): Promise<ChatMedia[]> =>
  Promise.all(assets.map((asset) => createInstantMediaPreview(asset))).catch((failure) => {
    log.error('MediaPickerUtil: Error creating instant previews:', failure);
    return [];
  });

/** One after the other; none when one can't be taken. Whoever shows them as they come uses `pickedDocument`. @public */
export async function processDocuments(documents: PickedDocument[]): Promise<ChatMedia[]> {
  const made: ChatMedia[] = [];
  try {
    for (const document of documents) made.push(await processDocumentToChatMedia(document));
    return made;
  } catch (failure) {
    log.error('Error processing documents array:', failure);
    return [];
  }
}

/** Something that a person has chosen. */
export type PickedFile = {
  /** what there is to see of it before it is here */
  item: ChatMedia;
  /** Makes it an attachment. Fails when it can't be taken. */
  take(onProgress: OnShare): Promise<ChatMedia>;
};

const unfinished = (url: string, name: string, type: string, size = 0): ChatMedia => ({
  id: newId(),
  name,
  url: type.startsWith('image/') && pictures.areReadInFull ? '' : url,
  type,
  size,
  status: 'pending',
});

export const pickedAsset = (asset: PickedAsset): PickedFile => ({
  item: unfinished(asset.uri, asset.fileName ?? '', asset.type ?? '', asset.fileSize),
  take: (onProgress) => createInstantMediaPreview(asset, onProgress),
});

export const pickedDocument = (document: PickedDocument): PickedFile => ({
  item: unfinished(document.uri, document.name ?? '', document.type ?? ANY_TYPE, document.size),
  take: (onProgress) => processDocumentToChatMedia(document, onProgress),
});
