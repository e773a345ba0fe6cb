import { log } from '@/platform/basics/log';

/** A read that fails leaves its screen with less to show, never with an error. */
export async function readOr<Value>(fallback: Value, text: string, read: () => PromiseLike<Value>): Promise<Value> {
  try {
    return await read();
  } catch (failure) {
    log.error(text, failure);
    return fallback;
  }
}

/** Logs a failure on its way to the caller. */
export async function logged<Value>(text: string, run: () => PromiseLike<Value>): Promise<Value> {
  try {
    return await run();
  } catch (failure) {
    log.error(text, failure);
    throw failure;
  }
}
