/*
 * Follows one task through a lone item, a pair that fails and a latecomer.
 */
import { expect, test } from 'vitest';
import { together } from './together';

test('what comes while the task is busy is handled together next, and each hears how its own part ended', async () => {
  const handled: string[][] = [];
  const store = together(async (texts: string[]) => {
    handled.push([...texts]);
    await new Promise((done) => setTimeout(done, 1));
    if (texts.includes('bad')) throw new Error('full');
  });
  const first = store('a');
  // Gives the first run time to start: otherwise "b" would still join "a".
  await new Promise((done) => setTimeout(done, 0));
  const calls = [first, store('b'), store('bad')];
  await first;
  await new Promise((done) => setTimeout(done, 0));
  calls.push(store('c'));
  expect((await Promise.allSettled(calls)).map(({ status }) => status)).toEqual(['fulfilled', 'fulfilled', 'rejected', 'fulfilled']);
  // The failed pair is tried again one by one, and "c" waits until both are through.
  expect(handled).toEqual([['a'], ['b', 'bad'], ['b'], ['bad'], ['c']]);
});
