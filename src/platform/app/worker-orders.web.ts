import { log } from '../basics/log';
import { NotNow } from '../basics/not-now';

const IDLE_MS = 10_000;
const SECOND_MS = 1000;
const MOST_TRIES = 3;
/** Its code has to come over the line first. */
const LOADING_S = 60;

/** What a worker says: how far it is with an order, from 0 to 1, and in the end what came of it. */
export type WorkerAnswer<Result> = { id: number } & ({ progress: number } | { result: Result } | { failure: string });
type Waiting<Order, Result> = {
  order: Order;
  tries: number;
  onProgress?: (share: number) => void;
  done(result: Result): void;
  failed(failure: Error): void;
};

/**
 * Has work done in a thread of its own, which is there while there is work and for a moment after it. One from which nothing is heard for
 * so many seconds is replaced, and its work begins anew.
 */
export function workerOrders<Order extends object, Result>(start: () => Worker, mostSilentSeconds = Number.POSITIVE_INFINITY) {
  const waiting = new Map<number, Waiting<Order, Result>>();
  let worker: Worker | undefined;
  let resting: ReturnType<typeof setTimeout> | undefined;
  let watch: ReturnType<typeof setInterval> | undefined;
  let silentSeconds = 0;
  let last = 0;

  const end = () => {
    clearInterval(watch);
    worker?.terminate();
    worker = undefined;
  };
  const rest = () => {
    clearInterval(watch);
    resting = setTimeout(end, IDLE_MS);
  };
  const settle = (id: number) => {
    const settled = waiting.get(id);
    waiting.delete(id);
    if (!waiting.size) rest();
    return settled;
  };
  const begin = () => {
    const begun = start();
    silentSeconds = Math.min(0, mostSilentSeconds - LOADING_S);
    begun.onmessage = ({ data }: MessageEvent<WorkerAnswer<Result>>) => {
      silentSeconds = 0;
      if ('progress' in data) waiting.get(data.id)?.onProgress?.(data.progress);
      else if ('failure' in data) settle(data.id)?.failed(new Error(data.failure));
      else settle(data.id)?.done(data.result);
    };
    begun.onerror = ({ message }) => {
      end();
      // Its code is a file like any other, and in a tunnel there may be none.
      const failure = message ? new Error(message) : new NotNow('The browser could not start the work.');
      for (const { failed } of waiting.values()) failed(failure);
      waiting.clear();
    };
    return begun;
  };
  const give = (id: number, entry: Waiting<Order, Result>) => {
    entry.tries++;
    worker ??= begin();
    worker.postMessage({ ...entry.order, id });
  };
  // Seconds are counted one by one: a device that was asleep has only missed one.
  const listen = () => {
    if (++silentSeconds < mostSilentSeconds) return;
    log.warn('A worker has said nothing for too long and is replaced.');
    end();
    keepWatch();
    for (const [id, entry] of waiting)
      if (entry.tries < MOST_TRIES) give(id, entry);
      else settle(id)?.failed(new NotNow('The browser does not get on with the work.'));
  };
  const keepWatch = () => {
    clearInterval(watch);
    silentSeconds = 0;
    if (Number.isFinite(mostSilentSeconds)) watch = setInterval(listen, SECOND_MS);
  };

  return (order: Order, onProgress?: (share: number) => void) =>
    new Promise<Result>((done, failed) => {
      clearTimeout(resting);
      if (!waiting.size) keepWatch();
      const entry = { order, tries: 0, onProgress, done, failed };
      waiting.set(++last, entry);
      give(last, entry);
    });
}
