import { fileAt, writeBlob } from '../disk/file-system.web';
import type { Videos } from './videos.types';

const LONGEST_MS = 10_000;

/** Lends the video as an element that shows its first picture. */
async function withVideo<Result>(path: string, use: (video: HTMLVideoElement) => Result | Promise<Result>): Promise<Result> {
  const video = document.createElement('video');
  const address = URL.createObjectURL(await fileAt(path));
  try {
    await new Promise((done, failed) => {
      const giveUp = () => failed(new Error('This browser cannot play the video.'));
      video.onloadeddata = done;
      video.onerror = giveUp;
      setTimeout(giveUp, LONGEST_MS);
      Object.assign(video, { muted: true, playsInline: true, preload: 'auto', src: address });
    });
    if (!video.videoWidth) throw new Error('There is no picture in this file.');
    return await use(video);
  } finally {
    URL.revokeObjectURL(address);
    video.removeAttribute('src');
  }
}

export const videos: Videos = {
  compress: async () => false,
  describe: (path) =>
    withVideo(path, ({ videoWidth, videoHeight, duration }) => ({
      width: videoWidth,
      height: videoHeight,
      duration: Number.isFinite(duration) ? duration : 0,
    })),
  still: (from, to, most, quality) =>
    withVideo(from, async (video) => {
      const scale = Math.min(1, most / Math.max(video.videoWidth, video.videoHeight));
      const canvas = new OffscreenCanvas(Math.round(video.videoWidth * scale), Math.round(video.videoHeight * scale));
      canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
      await writeBlob(to, await canvas.convertToBlob({ type: 'image/jpeg', quality }));
      return { width: canvas.width, height: canvas.height };
    }),
};
