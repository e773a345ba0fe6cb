/*
 * Holds every task open until the test ends it, so that the list shows who has begun.
 */
import { expect, test } from 'vitest';
import { runWithConcurrency } from './run-with-concurrency';

test('the next one begins as soon as one has ended, and never more than the limit are under way', async () => {
  const begun: number[] = [];
  const ends: (() => void)[] = [];
  const all = runWithConcurrency([0, 1, 2, 3, 4], 2, (item) => {
    begun.push(item);
    return new Promise<void>((end) => ends.push(end));
  });
  expect(begun).toEqual([0, 1]);
  // Ending 1 lets 2 begin while 0 still runs, which makes three. Once 0 has ended all five have
  // begun, so ending 3 adds none.
  for (const [ended, total] of [
    [1, 3],
    [2, 4],
    [0, 5],
    [3, 5],
  ] as const) {
    ends[ended]?.();
    await new Promise((done) => setTimeout(done));
    expect(begun).toHaveLength(total);
  }
  ends[4]?.();
  await all;
  await runWithConcurrency([], 2, () => Promise.reject());
});
