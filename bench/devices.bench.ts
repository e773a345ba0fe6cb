import type { Page } from 'playwright';
import { openWorld } from '../e2e/world';
import { inDatabase } from './inside-page';
import { befriend, fill } from './old-friends';

export const needsWebBuild = true;

const MESSAGES = 100_000;
const SLICE = 10_000;

const openDevices = async (page: Page) => {
  await page.getByRole('tab', { name: 'You' }).click();
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Devices' }).click();
};

type Stretch = { startTime: number; duration: number };
type Watching = { tasks: Stretch[]; ours: Stretch[]; since: number };

/** From now on the page notes how long it stands still. */
const watch = (page: Page) =>
  page.evaluate(() => {
    const tasks: Stretch[] = [];
    Object.assign(globalThis, { tasks, ours: [], since: performance.now() });
    new PerformanceObserver((list) => tasks.push(...list.getEntries())).observe({ type: 'longtask' });
  });
/**
 * The longest task of each tenth of the time, and of these the middling one. What the client does too long it does with every batch. A page
 * that got no processor for a moment, or threw away what is unused, stands still too, but only now and then.
 */
const longest = (page: Page) =>
  page.evaluate(() => {
    const { tasks, ours, since } = globalThis as unknown as Watching;
    const tenth = (performance.now() - since) / 10;
    const isClients = (task: Stretch) =>
      ours.every((one) => one.startTime >= task.startTime + task.duration || one.startTime + one.duration <= task.startTime);
    const each = Array.from({ length: 10 }, () => 0);
    for (const { startTime, duration } of tasks.filter(isClients)) {
      const at = Math.min(9, Math.floor((startTime - since) / tenth));
      each[at] = Math.max(each[at] ?? 0, duration);
    }
    return each.sort((a, b) => a - b)[5] ?? 0;
  });

/** What the page still holds once all that is unused was thrown away, in MB. It stands still for that, through no fault of the client's. */
async function held(page: Page) {
  const startTime = await page.evaluate(() => performance.now());
  const session = await page.context().newCDPSession(page);
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  await page.evaluate((startTime) => {
    (globalThis as unknown as Watching).ours.push({ startTime, duration: performance.now() - startTime });
  }, startTime);
  return usedSize / 1e6;
}

/** A new device takes over the messages of years. */
export async function measure(count = MESSAGES) {
  const world = await openWorld();
  try {
    const me = world.server.people.find(({ alias }) => alias === 'Mara')?.id ?? '';
    const old = (await world.enter('Mara')).page;
    for (let first = 0; first < count; first += SLICE) await inDatabase(old, fill, { me, first, count: Math.min(SLICE, count - first) });
    await inDatabase(old, befriend, { me, last: `m${String(count - 1).padStart(6, '0')}` });
    const young = (await world.enter('Mara')).page;
    await openDevices(young);
    await young.getByRole('button', { name: /Online/ }).click();
    await young.waitForTimeout(3000);
    for (const page of [old, young]) await watch(page);

    const started = performance.now();
    await young.getByRole('button', { name: 'Start Sync' }).click();
    await old.getByRole('button', { name: 'Send', exact: true }).click();
    // Once a part has moved, everything that it takes is there.
    await young.waitForFunction(
      () => Number(document.querySelector('[role=progressbar][aria-valuenow]')?.getAttribute('aria-valuenow')) >= 10,
      undefined,
      {
        timeout: 120_000,
      },
    );
    const before = await Promise.all([old, young].map(held));
    await young.getByText(`${count} messages synced`).waitFor({ timeout: 600_000 });
    const seconds = (performance.now() - started) / 1000;
    const after = await Promise.all([old, young].map(held));
    const growth = Math.max(...after.map((size, at) => size - (before[at] ?? 0)));
    const row = (name: string, value: number, unit: string, budget: number) => ({
      name,
      value,
      unit,
      budget: `≤ ${budget} ${unit}`,
      ok: value <= budget,
    });
    return [
      row(`${count} messages move to a new device`, seconds, 's', 120),
      row('… longest task on the device that sends, in most tenths of the time', await longest(old), 'ms', 50),
      row('… longest task on the device that receives, in most tenths of the time', await longest(young), 'ms', 50),
      row('… what either holds more at the end than after a tenth', growth, 'MB', 10),
    ];
  } finally {
    await world.close();
  }
}
