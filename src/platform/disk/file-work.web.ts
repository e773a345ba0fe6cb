import { workerOrders } from '../app/worker-orders.web';
import type { FileOrder } from './file-worker.web';

/** It tells of each slice that is done. */
const MOST_SILENT_S = 15;

/** Work on whole files, which would hold up the page. */
export const orderFileWork = workerOrders<FileOrder, unknown>(
  () => new Worker(new URL('./file-worker.web', import.meta.url)),
  MOST_SILENT_S,
);
