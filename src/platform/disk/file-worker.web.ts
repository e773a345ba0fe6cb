import type { Bytes } from '../crypto/crypto.types';
import type { SealedFile } from '../sealed/file-cipher.types';
import { fileCipherOver } from '../sealed/file-cipher-streams';
import { webStreams } from '../sealed/web-crypto-streams';
import { writeUploadFile } from '../transfer/upload-file';
import type { OnShare } from './file-system.types';
import { threadFileSystem } from './thread-file-system.web';

type Orders = {
  seal(from: string, to: string, key: Bytes, iv: Bytes): Promise<SealedFile>;
  open(from: string, to: string, key: Bytes, iv: Bytes, digest: Bytes): Promise<void>;
  /** writes the body of an upload */
  body(before: string, path: string, after: string): ReturnType<typeof writeUploadFile>;
};
export type FileOrder = { [Name in keyof Orders]: { name: Name; given: Parameters<Orders[Name]> } }[keyof Orders];

/** New memory for each text would cost more than all the rest. */
function reusingEncoder() {
  const encoder = new TextEncoder();
  let memory = new Uint8Array();
  return (text: string) => {
    // What is sent here is base64 and names of types: one byte a letter, or at most three.
    if (memory.length < text.length * 3) memory = new Uint8Array(text.length * 3);
    return memory.subarray(0, encoder.encodeInto(text, memory).written);
  };
}

const cipher = fileCipherOver(webStreams, threadFileSystem);

function carryOut({ name, given }: FileOrder, onProgress: OnShare): Promise<unknown> {
  if (name === 'seal') return cipher.seal(...given, onProgress);
  if (name === 'open') return cipher.open(...given, onProgress);
  // Orders take turns: a memory that they shared would hold another one's text by the time it is written.
  return writeUploadFile(...given, onProgress, { files: threadFileSystem, encode: reusingEncoder() });
}

self.onmessage = ({ data }: MessageEvent<FileOrder & { id: number }>) => {
  const tell = (answer: object) => self.postMessage({ id: data.id, ...answer });
  tell({ progress: 0 });
  carryOut(data, (progress) => tell({ progress })).then(
    (result) => tell({ result }),
    (failure) => tell({ failure: String(failure?.message ?? failure) }),
  );
};
