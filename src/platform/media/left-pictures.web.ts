/** A browser's page outlives its camera. */
export const keepLeftPictures = async () => {};
