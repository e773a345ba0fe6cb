import type { MediaStorageInfo, MediaStoragePaths } from './media-storage.types';

export const pathsOf = (info: MediaStorageInfo): MediaStoragePaths => {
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
export const privatePaths = (media: string): MediaStoragePaths => {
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
