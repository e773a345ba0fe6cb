import { NotNow } from '../basics/not-now';

const IDLE_MS = 10_000;

type Answer<Result> = { id: number; result: Result } | { id: number; failure: string };
type Waiting<Result> = { done(result: Result): void; failed(failure: Error): void };

/** Has work done in a thread of its own, which is there while there is work and for a moment after it. */
export function workerOrders<Order extends object, Result>(start: () => Worker) {
  const waiting = new Map<number, Waiting<Result>>();
  let worker: Worker | undefined;
  let resting: ReturnType<typeof setTimeout> | undefined;
  let last = 0;

  const end = () => {
    worker?.terminate();
    worker = undefined;
  };
  const begin = () => {
    const begun = start();
    begun.onmessage = ({ data }: MessageEvent<Answer<Result>>) => {
      const order = waiting.get(data.id);
      waiting.delete(data.id);
      if ('failure' in data) order?.failed(new Error(data.failure));
      else order?.done(data.result);
      clearTimeout(resting);
      if (!waiting.size) resting = setTimeout(end, IDLE_MS);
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

  return (order: Order) =>
    new Promise<Result>((done, failed) => {
      clearTimeout(resting);
      worker ??= begin();
      const id = ++last;
      waiting.set(id, { done, failed });
      worker.postMessage({ ...order, id });
    });
}
