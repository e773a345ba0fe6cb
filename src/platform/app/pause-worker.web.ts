/**
 * Answers each order after its `ms` under the same id, by which workerOrders finds the promise to
 * fulfil.
 */
export type Pause = { ms: number };

self.onmessage = ({ data }: MessageEvent<Pause & { id: number }>) =>
  setTimeout(() => self.postMessage({ id: data.id, result: undefined }), data.ms);
