import { workerOrders } from '../app/worker-orders.web';
import { workQueue } from '../basics/work-queue';
import { fileAt, writeBlob } from '../disk/file-system.web';
import { withLoadedPicture } from './loaded-picture.web';
import type { PictureOrder, ShrunkPicture } from './picture-worker.web';
import type { PictureSize, Pictures } from './pictures.types';

/** No photo takes a browser so long. */
const MOST_SILENT_S = 60;
/** A large photo would hold up the page. */
const order = workerOrders<PictureOrder, ShrunkPicture>(() => new Worker(new URL('./picture-worker.web', import.meta.url)), MOST_SILENT_S);
/** One after the other: each takes 50 MB while it is open. */
const inTurn = workQueue();

export const pictures: Pictures = {
  areReadInFull: true,
  async shrink(from, to, most, quality) {
    const source = await fileAt(from);
    const { file, width, height } = await inTurn('pictures', () => order({ source, most, quality }));
    await writeBlob(to, file);
    return { width, height };
  },
  async sizeOf(path): Promise<PictureSize> {
    // The element reads only as much of the file as it takes to know this.
    return withLoadedPicture(await fileAt(path), ({ naturalWidth, naturalHeight }) => ({ width: naturalWidth, height: naturalHeight }));
  },
};
