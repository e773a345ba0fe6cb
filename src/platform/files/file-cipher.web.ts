import type { FileCipher, SealedFile } from './file-cipher.types';
import { orderFileWork } from './file-work.web';

export const fileCipher: FileCipher = {
  seal: async (...given) => (await orderFileWork({ name: 'seal', given })) as SealedFile,
  open: async (...given) => void (await orderFileWork({ name: 'open', given })),
};
