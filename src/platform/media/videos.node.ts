import type { Videos } from './videos.types';

const cannotPlay = async () => {
  throw new Error('Node plays no videos.');
};

export const videos: Videos = { compress: async () => false, describe: cannotPlay, still: cannotPlay };
