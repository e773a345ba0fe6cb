import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { NotNow } from '@/platform/basics/not-now';
import { workQueue } from '@/platform/basics/work-queue';
import { addressOfFile, pathOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import type { OnShare } from '@/platform/disk/file-system.types';
import { freeName } from '@/platform/disk/free-name';
import { isOutOfRoom } from '@/platform/disk/no-room';
import { MediaPathsService } from '@/platform/media/media-paths-service';
import { isMovingGif } from '@/platform/media/picture-measures';
import { pictures } from '@/platform/media/pictures';
import { readSound } from '@/platform/media/sound';
import { videos } from '@/platform/media/videos';
import { FilenameGenerationService } from './filename-generation';
import { copyWithoutPlace } from './without-place';

/** The server takes no larger file. */
export const LARGEST_MB = 500;
export class TooLarge extends Error {}
export const PICTURE = { most: 1600, quality: 0.85 };
export const THUMBNAIL = { most: 800, quality: 0.8 };

export type ProcessedMedia = {
  mediaId: string;
  /** the stored copy's address */
  filePath: string;
  stableFileName: string;
  originalName: string;
  mimeType: string;
  originalSize: number;
  compressedSize: number;
  width?: number;
  height?: number;
  thumbnailPath?: string;
  /** of a sound: whole seconds, and how loud it is from its beginning to its end */
  duration?: number;
  waveform?: number[];
};

/** What it is called now: a picture of another kind has become a JPEG, and says so. */
export const nameOf = ({ originalName, mimeType }: ProcessedMedia, typeBefore: string) =>
  mimeType === typeBefore ? originalName : originalName.replace(/(\.[^.]*)?$/, '.jpg');

type Source = {
  path: string;
  name: string;
  mimeType: string;
  size: number;
  mediaId: string;
  /** Somebody has made it quick to send before. */
  isMade?: boolean;
  onProgress?: (percent: number) => void;
};
type StorageKind = 'images' | 'thumbnails' | 'videos' | 'files';

const MEGABYTE = 1 << 20;
const megabytes = (size: number) => Math.round(size / MEGABYTE);

export const validateFileSize = (size: number, mostMegabytes = LARGEST_MB) => size <= mostMegabytes * MEGABYTE;

export function refuseUnusable(size: number, name: string, isPicture: boolean) {
  if (!size && isPicture) throw new Error(`Image file is empty or corrupted: ${name}`);
  if (!validateFileSize(size))
    throw new TooLarge(`File size (${megabytes(size)}MB) exceeds the maximum limit of ${LARGEST_MB}MB. Please choose a smaller file.`);
}

const inTurn = workQueue();

/** Stores a file among what was sent, under a name that nothing there has yet. */
async function moveToStorage(path: string, name: string, kind: StorageKind, mediaId: string, mimeType: string, onProgress?: OnShare) {
  const folder = (await MediaPathsService.getStoragePaths()).senderPaths[kind];
  const generated = FilenameGenerationService.generateSenderFilename(mediaId, name, mimeType);
  // Finding the name and taking it is one step: several files of a message are stored at once.
  return inTurn(folder, async () => {
    const isTaken = async (candidate: string) => (await fileSystem.sizeOf(`${folder}/${candidate}`)) !== undefined;
    const stableFileName = await freeName(generated, isTaken);
    const target = `${folder}/${stableFileName}`;
    await copyWithoutPlace(path, target, onProgress);
    return { filePath: addressOfFile(target), stableFileName };
  });
}

const workingPath = () => `${fileSystem.folders.temporary}/working-${newId()}`;

/** Lends paths for working files, which are gone afterwards. */
async function withWorkingFiles<Result>(use: (first: string, second: string) => Promise<Result>): Promise<Result> {
  const paths = [workingPath(), workingPath()] as const;
  try {
    return await use(...paths);
  } finally {
    for (const path of paths)
      await fileSystem.remove(path).catch((failure) => log.warn('MediaProcessingService: Cleanup warning:', failure));
  }
}

/** A file that lies in the folder of sent files already isn't copied. */
async function copyFileToStorage({ path, name, mimeType, size, mediaId, onProgress }: Source, kind: StorageKind): Promise<ProcessedMedia> {
  const folder = `${(await MediaPathsService.getStoragePaths()).senderPaths[kind]}/`;
  const stored = path.startsWith(folder)
    ? { filePath: addressOfFile(path), stableFileName: path.slice(folder.length) }
    : await moveToStorage(path, name, kind, mediaId, mimeType, onProgress && ((share) => onProgress(share * 100)));
  return { mediaId, ...stored, originalName: name, mimeType, originalSize: size, compressedSize: size };
}

/** No first picture of a GIF is larger. */
const FIRST_PICTURE = 1 << 24;

async function isMoving({ path, mimeType }: Source): Promise<boolean> {
  if (!/gif/i.test(mimeType)) return false;
  const file = await fileSystem.open(path);
  return file
    .read(Math.min(FIRST_PICTURE, file.size))
    .then(isMovingGif)
    .finally(() => file.close());
}

/** Made smaller, a moving picture would stand still, and a photo would lose a little with each forward. */
const compressAndStoreImage = (source: Source) =>
  withWorkingFiles(async (smaller, thumbnail): Promise<ProcessedMedia> => {
    const { path, name, size, mediaId } = source;
    const isMade = source.isMade || (await isMoving(source));
    const { width, height } = isMade ? await pictures.sizeOf(path) : await pictures.shrink(path, smaller, PICTURE.most, PICTURE.quality);
    const picture = isMade ? source : { ...source, path: smaller, mimeType: 'image/jpeg', size: (await fileSystem.sizeOf(smaller)) ?? 0 };
    await pictures.shrink(picture.path, thumbnail, THUMBNAIL.most, THUMBNAIL.quality);
    const stored = await copyFileToStorage(picture, 'images');
    const preview = await moveToStorage(thumbnail, `thumb_${name}`, 'thumbnails', mediaId, 'image/jpeg');
    return { ...stored, width, height, thumbnailPath: preview.filePath, originalSize: size };
  });

/** Whoever gets it sees how long it is before it is there. */
async function storeSound(source: Source): Promise<ProcessedMedia> {
  const stored = await copyFileToStorage(source, 'files');
  try {
    const { duration, waveform } = await readSound(source.path);
    return { ...stored, ...(duration && { duration: Math.round(duration) }), ...(waveform.length && { waveform }) };
  } catch (failure) {
    log.warn('MediaProcessingService: The sound goes without its length:', failure);
    return stored;
  }
}

/** A video that can't be made smaller, or not even be played here, may well be played by others. */
const compressAndStoreVideo = (source: Source) =>
  withWorkingFiles(async (smaller, thumbnail): Promise<ProcessedMedia> => {
    const compress = () =>
      videos.compress(source.path, smaller, source.onProgress).catch((failure) => {
        log.error('MediaProcessingService: Video compression failed, falling back to original:', failure);
        return false;
      });
    const isSmaller = !source.isMade && (await compress());
    const path = isSmaller ? smaller : source.path;
    const stored = await copyFileToStorage({ ...source, path, size: (await fileSystem.sizeOf(path)) ?? 0 }, 'videos');
    const { mediaId, size: originalSize } = source;
    try {
      const { width, height } = await videos.describe(path);
      await videos.still(path, thumbnail, THUMBNAIL.most, THUMBNAIL.quality);
      const { filePath: thumbnailPath } = await moveToStorage(thumbnail, 'still.jpg', 'thumbnails', mediaId, 'image/jpeg');
      return { ...stored, originalSize, width, height, thumbnailPath };
    } catch (failure) {
      log.warn('MediaProcessingService: The video goes without a still:', failure);
      return { ...stored, originalSize };
    }
  });

async function process(source: Source): Promise<ProcessedMedia> {
  if (source.mimeType.startsWith('video/')) return compressAndStoreVideo(source);
  if (source.mimeType.startsWith('audio/')) return storeSound(source);
  if (!source.mimeType.startsWith('image/')) return copyFileToStorage(source, 'files');
  return compressAndStoreImage(source).catch((failure) => {
    // The photo as it was taken is large, and may say where that was.
    if (failure instanceof NotNow || isOutOfRoom(failure)) throw failure;
    log.error('MediaProcessingService: Compression failed, falling back to original:', failure);
    return copyFileToStorage(source, 'images');
  });
}

async function described(address: string, name: string, mimeType: string, onProgress?: Source['onProgress']): Promise<Source> {
  const path = pathOfFile(address);
  const size = await fileSystem.sizeOf(path);
  if (size === undefined) throw new Error(`Failed to access file: ${name}. The file may have been moved or is no longer accessible.`);
  refuseUnusable(size, name, mimeType.startsWith('image/'));
  return { path, name, mimeType, size, mediaId: newId(), onProgress };
}

async function take(address: string, name: string, mimeType: string, onProgress?: Source['onProgress']) {
  return process(await described(address, name, mimeType, onProgress));
}

/** Turns files that a person picked or shared into stored ones that are quick to send. The source stays where it is. */
export const MediaProcessingService = {
  processShareIntentDirect: take,
  processPickedMedia: take,

  /** For what comes out of another message. */
  async processForwarded(address: string, name: string, mimeType: string, onProgress?: Source['onProgress']) {
    return process({ ...(await described(address, name, mimeType, onProgress)), isMade: true });
  },

  /** For the temporary copy that another app handed over: it is gone afterwards, whatever comes of it. A moving picture keeps moving. */
  async processShareIntent(path: string, name: string, mimeType: string) {
    try {
      const source = await described(path, name, mimeType);
      return await (/^image\/.*gif/i.test(mimeType) ? copyFileToStorage(source, 'images') : process(source));
    } finally {
      await fileSystem.remove(path).catch((failure) => log.warn('MediaProcessingService: Failed to cleanup temp file:', failure));
    }
  },
};
