import { workerOrders } from '../app/worker-orders.web';
import type { FileOrder } from './file-worker.web';

/** Work on whole files, which would hold up the page. */
export const orderFileWork = workerOrders<FileOrder, unknown>(() => new Worker(new URL('./file-worker.web', import.meta.url)));
