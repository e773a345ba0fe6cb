import { createVideoThumbnail, getVideoMetaData, Video } from 'react-native-compressor';
import { pathOfUri, uriOf } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import { pictures } from './pictures';
import type { Videos } from './videos.types';

export const videos: Videos = {
  async compress(from, to, onProgress) {
    const options = { compressionMethod: 'auto', progressDivider: 10 } as const;
    const made = await Video.compress(uriOf(from), options, (share) => onProgress?.(share * 100));
    // What can't be made smaller is answered with its own address.
    if (pathOfUri(made) === pathOfUri(uriOf(from))) return false;
    await fileSystem.move(pathOfUri(made), to);
    return true;
  },
  async describe(path) {
    const { width, height, duration } = await getVideoMetaData(uriOf(path));
    return { width, height, duration };
  },
  async still(from, to, most, quality) {
    const path = pathOfUri((await createVideoThumbnail(uriOf(from))).path);
    try {
      return await pictures.shrink(path, to, most, quality);
    } finally {
      await fileSystem.remove(path);
    }
  },
};
