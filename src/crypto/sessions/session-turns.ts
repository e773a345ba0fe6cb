import { workQueue } from '@/platform/basics/work-queue';

/**
 * One for the process, whoever builds the services: two changes of one session at once would use a message key twice. Against other tabs
 * the transaction does the same, since only one of them has the database at a time.
 */
const queue = workQueue();

/**
 * Runs a task while nothing else touches the sessions with these devices.
 * It takes its place in all their queues at the same moment, so that no two tasks can wait for each other.
 */
export async function inTurn<Result>(devices: string[], task: () => Promise<Result>): Promise<Result> {
  let leave = () => {};
  const left = new Promise<void>((done) => {
    leave = done;
  });
  const arrivals = [...new Set(devices)].map(
    (device) =>
      new Promise<void>((arrive) => {
        void queue(device, () => {
          arrive();
          return left;
        });
      }),
  );
  await Promise.all(arrivals);
  try {
    return await task();
  } finally {
    leave();
  }
}
