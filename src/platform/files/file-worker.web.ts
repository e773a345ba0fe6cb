import type { FileCipher } from './file-cipher.types';
import { fileCipherOver } from './file-cipher-streams';
import { threadFileSystem } from './thread-file-system.web';
import { writeUploadFile } from './upload-file';
import { webStreams } from './web-crypto-streams';

type Orders = {
  seal: FileCipher['seal'];
  open: FileCipher['open'];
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

const orders: Orders = {
  ...fileCipherOver(webStreams, threadFileSystem),
  body: (...given) => writeUploadFile(...given, { files: threadFileSystem, encode: reusingEncoder() }),
};

self.onmessage = ({ data }: MessageEvent<FileOrder & { id: number }>) =>
  (orders[data.name] as (...given: unknown[]) => Promise<unknown>)(...data.given).then(
    (result) => self.postMessage({ id: data.id, result }),
    (failure) => self.postMessage({ id: data.id, failure: String(failure?.message ?? failure) }),
  );
