/*
 * Runs the soak with a size and a seed from the environment and expects its list of faults to be
 * empty.
 */
import { expect, test, vi } from 'vitest';
import { soak } from '../../../test/soak';

// A long run: SOAK_MESSAGES=10000 SOAK_SEED=7 npx vitest run --project logic soak
const { SOAK_MESSAGES: messages = 200, SOAK_SEED: seed = 1 } = process.env;

test('four people lose, double and reorder nothing, whatever happens to their phones', async () => {
  // Taken before the loop silences console.log, or the figures would never be printed.
  const { log: print } = console;
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const figures = await soak({ messages: Number(messages), seed: Number(seed) });
  print(figures);
  expect(figures.faults).toEqual([]);
}, 3_600_000);
