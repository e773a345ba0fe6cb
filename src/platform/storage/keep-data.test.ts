import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { clock, wait } from '../basics/clock';
import { events } from '../basics/events';
import { askToKeepData } from './keep-data.web';
import { keyValue } from './key-value';

const { now } = clock;
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** A browser that calls itself so, on several days. Its person reads what it tells, and agrees to all of it. */
function browser(userAgent: string) {
  let [isKept, thinksFor, day] = [false, 0, 0];
  const persist = vi.fn(async () => {
    await wait(thinksFor);
    return isKept;
  });
  const storage = { persist, persisted: async () => isKept, getDirectory: async () => {} };
  vi.stubGlobal('navigator', { userAgent, storage });
  vi.spyOn(clock, 'now').mockImplementation(() => now() + day * 86_400_000);
  const read: string[] = [];
  onTestFinished(
    events.on('notice', ({ title, answers }) => {
      if (persist.mock.calls.length === 0) read.push(title);
      answers.at(-1)?.act?.();
    }),
  );
  return {
    read,
    set: (next: { isKept?: boolean; thinksFor?: number }) => ({ isKept = isKept, thinksFor = thinksFor } = next),
    async timesAskedOn(days: number[], hasBackup = false) {
      persist.mockClear();
      for (day of days) await askToKeepData(hasBackup);
      return persist.mock.calls.length;
    },
  };
}

test('a browser is asked to keep the data until it does, and its person once a month at most', async () => {
  const { set, timesAskedOn, read } = browser('Chrome/150 Safari/537');
  expect(await timesAskedOn([0, 1, 2])).toBe(3);
  set({ thinksFor: 600 });
  expect(await timesAskedOn([3, 4, 20])).toBe(1);
  expect(await timesAskedOn([34])).toBe(1);
  set({ isKept: true });
  expect(await timesAskedOn([80])).toBe(0);
  expect(read).toEqual([]);
});

test('who is asked by Firefox has read why; who has no backup reads once that Safari deletes what was not opened for a week', async () => {
  await keyValue.remove('asked_to_keep_data');
  const firefox = browser('Firefox/150');
  expect(await firefox.timesAskedOn([0])).toBe(1);
  expect(firefox.read).toEqual(['Keep your messages here']);
  const safari = browser('Version/18 Safari/605');
  await safari.timesAskedOn([0, 1], true);
  expect(safari.read).toEqual([]);
  await safari.timesAskedOn([2, 3]);
  expect(safari.read).toEqual(['Open Mivra once a week']);
});
