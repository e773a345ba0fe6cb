import type { FileCipher } from './file-cipher.types';
import { fileCipherOver } from './file-cipher-streams';
import { fileSystem } from './file-system.web';
import { webStreams } from './web-crypto-streams';

const cipher = fileCipherOver(webStreams, fileSystem);

export type CipherOrder = { id: number } & (
  | { seal: Parameters<FileCipher['seal']>; open?: undefined }
  | { open: Parameters<FileCipher['open']>; seal?: undefined }
);

self.onmessage = ({ data }: MessageEvent<CipherOrder>) =>
  (data.seal ? cipher.seal(...data.seal) : cipher.open(...data.open)).then(
    (result) => self.postMessage({ id: data.id, result }),
    (failure) => self.postMessage({ id: data.id, failure: String(failure?.message ?? failure) }),
  );
