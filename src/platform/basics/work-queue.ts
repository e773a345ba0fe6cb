/**
 * Gives a function that runs the tasks of one key one after another, in the order they came. Other keys don't wait for them.
 *
 * The ways to do something once at a time:
 * - in this tab: `singleFlight` and `once` (the second caller gets the first's result), `workQueue` (the second caller waits),
 *   `together` (those who wait are served together)
 * - in all tabs: `exclusively` (the second caller waits), `claim` and `ifAlone` (the second caller leaves it)
 */
export function workQueue() {
  const ends = new Map<string, Promise<void>>();
  return <Result>(key: string, task: () => Promise<Result>): Promise<Result> => {
    const turn = (ends.get(key) ?? Promise.resolve()).then(task);
    const end: Promise<void> = turn.then(ignore, ignore).then(() => {
      if (ends.get(key) === end) ends.delete(key);
    });
    ends.set(key, end);
    return turn;
  };
}

const ignore = () => {};
