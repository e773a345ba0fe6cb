/** as long as nobody notices that the database is busy */
const TURN_MS = 50;

/**
 * For long work on many rows, in one transaction after the other: everybody else who wants the database has their turn between two. Gives a
 * function that runs a part of the work, and tells it how many rows to take.
 */
export function takeTurns() {
  let rows = 250;
  return async <Result>(work: (rows: number) => Promise<Result>): Promise<Result> => {
    const start = performance.now();
    const result = await work(Math.round(rows));
    rows *= Math.min(2, Math.max(0.5, TURN_MS / (performance.now() - start)));
    return result;
  };
}
