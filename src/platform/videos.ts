import { createVideoThumbnail, getVideoMetaData, Video } from 'react-native-compressor';
import { fileSystem } from './file-system';
import { pictures } from './pictures';
import type { Videos } from './videos.types';

const address = (path: string) => (/^[a-z]+:\/\//.test(path) ? path : `file://${path}`);
const pathOf = (uri: string) => uri.replace(/^file:\/\//, '');

export const videos: Videos = {
  async compress(from, to, onProgress) {
    const options = { compressionMethod: 'auto', progressDivider: 10 } as const;
    const made = await Video.compress(address(from), options, (share) => onProgress?.(share * 100));
    // What can't be made smaller is answered with its own address.
    if (pathOf(made) === pathOf(from)) return false;
    await fileSystem.move(pathOf(made), to);
    return true;
  },
  async describe(path) {
    const { width, height, duration } = await getVideoMetaData(address(path));
    return { width, height, duration };
  },
  async still(from, to, most, quality) {
    const { path } = await createVideoThumbnail(address(from));
    try {
      return await pictures.shrink(pathOf(path), to, most, quality);
    } finally {
      // The library's thumbnail is only the source for the picture at "to", so it is removed after
      // a failed shrink as well.
      await fileSystem.remove(pathOf(path));
    }
  },
};
