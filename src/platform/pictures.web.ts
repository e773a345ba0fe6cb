import { fileAt, writeBlob } from './file-system.web';
import type { PictureSize, Pictures } from './pictures.types';
import { workQueue } from './work-queue';

type Answer = (PictureSize & { file: Blob }) | { failure: string };

const IDLE_MS = 10_000;
const inTurn = workQueue();
let worker: Worker | undefined;
let resting: ReturnType<typeof setTimeout> | undefined;

/** In a thread of its own, since a large photo would hold up the page, and one after the other, since each takes 50 MB while it is open. */
const shrink = (source: Blob, most: number, quality: number) =>
  inTurn('pictures', () => {
    clearTimeout(resting);
    worker ??= new Worker(new URL('./picture-worker.web', import.meta.url));
    const working = worker;
    return new Promise<PictureSize & { file: Blob }>((done, failed) => {
      working.onmessage = ({ data }: MessageEvent<Answer>) => ('file' in data ? done(data) : failed(new Error(data.failure)));
      working.onerror = ({ message }) => {
        worker = undefined;
        failed(new Error(message || 'Pictures cannot be made smaller here.'));
      };
      working.postMessage({ source, most, quality });
    }).finally(() => {
      resting = setTimeout(() => {
        worker?.terminate();
        worker = undefined;
      }, IDLE_MS);
    });
  });

export const pictures: Pictures = {
  async shrink(from, to, most, quality) {
    const { file, width, height } = await shrink(await fileAt(from), most, quality);
    await writeBlob(to, file);
    return { width, height };
  },
  async sizeOf(path) {
    // The element reads only as much of the file as it takes to know this.
    const address = URL.createObjectURL(await fileAt(path));
    const picture = new Image();
    try {
      await new Promise((done, failed) => {
        picture.onload = done;
        picture.onerror = () => failed(new Error('This file is no picture.'));
        picture.src = address;
      });
      return { width: picture.naturalWidth, height: picture.naturalHeight };
    } finally {
      URL.revokeObjectURL(address);
    }
  },
};
