/*
 * Lays out the folders for sent and received media, either from what the native module reports or
 * below the app's library folder. Both layouts have the same shape, so callers needn't know which
 * one they hold. `keepInside` uses the second to file a received item by its kind.
 */
import { fileSystem } from '../disk/file-system';
import type { MediaKind, MediaStorageInfo, MediaStoragePaths } from './media-storage.types';

export const pathsOf = (info: MediaStorageInfo): MediaStoragePaths => {
  // `||` lets an empty string count as missing too: without a folder for sent images, sent and
  // received ones share `imagesPath`. Thumbnails go along with them, while `innerPaths` has a
  // folder for them.
  const images = info.imagesSentPath || info.imagesPath;
  return {
    senderPaths: {
      images,
      thumbnails: images,
      videos: info.videosSentPath || info.videosPath,
      audio: info.audioSentPath || info.audioPath,
      files: info.documentsSentPath || info.documentsMediaPath,
    },
    receiverPaths: { images: info.imagesPath, videos: info.videosPath, audio: info.audioPath, documents: info.documentsMediaPath },
  };
};

/** The app's own folders, which nobody else looks into. */
export const innerPaths = (): MediaStoragePaths => {
  const media = `${fileSystem.folders.library}/media`;
  const sent = `${media}/sent`;
  return {
    senderPaths: {
      images: `${sent}/images`,
      thumbnails: `${sent}/thumbnails`,
      videos: `${sent}/videos`,
      audio: `${sent}/audio`,
      files: `${sent}/files`,
    },
    receiverPaths: { images: `${media}/images`, videos: `${media}/videos`, audio: `${media}/audio`, documents: `${media}/documents` },
  };
};

/** Puts a received file into them. Gives its path there. */
export async function keepInside(path: string, name: string, kind: MediaKind): Promise<string> {
  const { images, videos, audio, documents } = innerPaths().receiverPaths;
  const target = `${{ image: images, video: videos, audio, document: documents }[kind]}/${name}`;
  await fileSystem.move(path, target);
  return target;
}
