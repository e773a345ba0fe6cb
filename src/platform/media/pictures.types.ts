export type PictureSize = { width: number; height: number };

export type Pictures = {
  /** Views read a photo in full, however small they show it: ten large ones hold up the page. */
  areReadInFull: boolean;
  /**
   * Writes the picture as JPEG, upright and fitted into a square of `most` pixels; a smaller one keeps its size. The source is a path or
   * the address that a picker gave.
   */
  shrink(from: string, to: string, most: number, quality: number): Promise<PictureSize>;
  /** Fails when the file is no picture. */
  sizeOf(path: string): Promise<PictureSize>;
};
