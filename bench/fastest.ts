/** Microseconds a run, the best of many short rounds, so that what else the machine does counts little. Takes turns between the tasks. */
export async function fastest(tasks: (() => unknown)[], rounds = 300, runs = 100): Promise<number[]> {
  const best = tasks.map(() => Number.POSITIVE_INFINITY);
  for (let round = 0; round < rounds; round++) {
    for (const [at, task] of tasks.entries()) {
      const start = performance.now();
      for (let run = 0; run < runs; run++) await task();
      best[at] = Math.min(best[at] as number, ((performance.now() - start) * 1000) / runs);
    }
  }
  return best;
}
