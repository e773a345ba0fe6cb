/*
 * Streams an address into a file without holding it whole in memory. Pieces from the reader are
 * counted, reported to `onProgress` and gathered into slices before they are written, and each one
 * restarts the wait for silence. A failure on the way discards the file, and one of the network
 * reaches the caller as `NotNow`.
 */
import { untilSilence } from '../basics/clock';
import { NotNow } from '../basics/not-now';
import type { Bytes } from '../crypto/crypto.types';
import { fileSystem } from '../disk/file-system';
import { streamingFetch } from './streaming-fetch';

const IDLE_MS = 30_000;
/** Small pieces are gathered: each write has its price. */
const SLICE = 1 << 20;

/**
 * Fetches an address into a file and gives the answer's status; the file is there only when that is 200. Fails when nothing has come
 * for half a minute, and when `onProgress` does.
 */
export async function downloadFile(
  address: string,
  path: string,
  onProgress?: (bytes: number) => void,
  headers?: Record<string, string>,
): Promise<number> {
  const silence = untilSilence(IDLE_MS);
  let received = 0;
  try {
    const response = await streamingFetch(address, { signal: silence.signal, headers }).catch(broken);
    if (response.status !== 200) {
      silence.callOff();
      return response.status;
    }
    const file = await fileSystem.create(path);
    try {
      const gathered = gather((slice) => file.write(slice));
      const reader = response.body?.getReader();
      // An answer without a body gives undefined, which ends the loop and leaves an empty file.
      const next = () => reader?.read().catch(broken);
      for (let piece = await next(); piece && !piece.done; piece = await next()) {
        silence.hear();
        received += piece.value.length;
        onProgress?.(received);
        await gathered.add(piece.value as Bytes);
      }
      // Writes the rest that didn't fill a slice; without it the end of the file would be missing.
      await gathered.end();
    } catch (failure) {
      // When `onProgress` or a write fails, the answer may still be coming in.
      silence.callOff();
      await file.discard();
      throw failure;
    }
    await file.close();
    return response.status;
  } finally {
    silence.end();
  }
}

const broken = (failure: unknown) => {
  throw new NotNow(`The download broke off: ${(failure as Error)?.message}`);
};

function gather(write: (slice: Bytes) => Promise<void>) {
  let slice = new Uint8Array(SLICE);
  let filled = 0;
  const end = async () => {
    if (filled) await write(slice.subarray(0, filled));
    // A new buffer each time, so a slice that was handed to `write` is never overwritten.
    slice = new Uint8Array(SLICE);
    filled = 0;
  };
  return {
    async add(piece: Bytes) {
      for (let at = 0; at < piece.length; ) {
        // Takes no more than still fits. With 1,000,000 bytes filled, a piece of 100,000 gives
        // 48,576 to complete the slice of 1,048,576, and the other 51,424 start the next.
        const part = piece.subarray(at, at + SLICE - filled);
        slice.set(part, filled);
        filled += part.length;
        at += part.length;
        if (filled === SLICE) await end();
      }
    },
    end,
  };
}
