import type { FileCipher, SealedFile } from './file-cipher.types';
import type { CipherOrder } from './file-cipher-worker.web';
import { workerOrders } from './worker-orders.web';

type Order = Pick<CipherOrder, 'seal'> | Pick<CipherOrder, 'open'>;

const order = workerOrders<Order, unknown>(() => new Worker(new URL('./file-cipher-worker.web', import.meta.url)));

export const fileCipher: FileCipher = {
  seal: async (...seal) => (await order({ seal })) as SealedFile,
  open: async (...open) => void (await order({ open })),
};
