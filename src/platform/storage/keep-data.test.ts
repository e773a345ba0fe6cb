import { afterEach, expect, test, vi } from 'vitest';
import { clock, wait } from '../basics/clock';
import { askToKeepData } from './keep-data.web';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('a browser is asked to keep the data until it does, and its person once a month at most', async () => {
  let [isKept, thinksFor, day] = [false, 0, 0];
  const persist = vi.fn(async () => {
    await wait(thinksFor);
    return isKept;
  });
  vi.stubGlobal('navigator', { storage: { persist, persisted: async () => isKept } });
  const { now } = clock;
  vi.spyOn(clock, 'now').mockImplementation(() => now() + day * 86_400_000);
  const timesAskedOn = async (...days: number[]) => {
    persist.mockClear();
    for (day of days) await askToKeepData();
    return persist.mock.calls.length;
  };
  expect(await timesAskedOn(0, 1, 2)).toBe(3);
  thinksFor = 600;
  expect(await timesAskedOn(3, 4, 20)).toBe(1);
  expect(await timesAskedOn(34)).toBe(1);
  isKept = true;
  expect(await timesAskedOn(80)).toBe(0);
});
