import { log } from '@/platform/basics/log';

/** Gives the fallback when a read fails: its screen has less to show, but no error to handle. */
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
