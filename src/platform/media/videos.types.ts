import type { PictureSize } from './pictures.types';

export type Videos = {
  /** Writes a version that is quicker to send, and gives whether there is one. Progress is in percent. */
  compress(from: string, to: string, onProgress?: (percent: number) => void): Promise<boolean>;
  /** Fails when the file can't be played here. The length is in seconds, 0 when the file doesn't say. */
  describe(path: string): Promise<PictureSize & { duration: number }>;
  /** Writes the video's first picture as JPEG, fitted into a square of `most` pixels. */
  still(from: string, to: string, most: number, quality: number): Promise<PictureSize>;
};
