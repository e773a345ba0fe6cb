import type { Browser, Page } from 'playwright';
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
type Watching = { tasks: Stretch[]; ours: Stretch[] };
type TraceEvent = { name: string; ph: string; pid: number; tid: number; ts: number; dur?: number };

/** From now on the page notes how long it stands still. */
const watch = (page: Page) =>
  page.evaluate(() => {
    performance.mark(`watched since ${performance.now()}`);
    const tasks: Stretch[] = [];
    Object.assign(globalThis, { tasks, ours: [] });
    new PerformanceObserver((list) => tasks.push(...list.getEntries())).observe({ type: 'longtask' });
  });
const longest = (page: Page, collected: Stretch[]) =>
  page.evaluate((collected) => {
    const { tasks, ours } = globalThis as unknown as Watching;
    const shared = (a: Stretch, b: Stretch) =>
      Math.max(0, Math.min(a.startTime + a.duration, b.startTime + b.duration) - Math.max(a.startTime, b.startTime));
    const isClients = (task: Stretch) => ours.every((one) => !shared(task, one));
    const own = (task: Stretch) => task.duration - collected.reduce((sum, one) => sum + shared(task, one), 0);
    return Math.max(0, ...tasks.filter(isClients).map(own));
  }, collected);

/** When the browser threw away what is unused, in each page's own time: that falls into any task, and takes longer than the client's work there. */
async function collections(browser: Browser, pages: Page[]): Promise<Stretch[][]> {
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as { traceEvents: TraceEvent[] };
  const marks = await Promise.all(
    pages.map((page) =>
      page.evaluate(() => performance.getEntriesByType('mark').find(({ name }) => name.startsWith('watched since'))?.name),
    ),
  );
  return marks.map((mark) => {
    const start = traceEvents.find(({ name }) => name === mark);
    if (!start) throw new Error('The browser noted nothing.');
    const at = (ts: number) => Number(mark?.split(' ').at(-1)) + (ts - start.ts) / 1000;
    return traceEvents
      .filter(({ pid, tid }) => pid === start.pid && tid === start.tid)
      .filter(({ name, ph }) => ph === 'X' && (name === 'MajorGC' || name === 'MinorGC'))
      .map(({ ts, dur = 0 }) => ({ startTime: at(ts), duration: dur / 1000 }));
  });
}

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
    await world.browser.startTracing(undefined, { categories: ['v8', 'blink.user_timing'] });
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
    const [ofOld = [], ofYoung = []] = await collections(world.browser, [old, young]);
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
      row('… longest task on the device that sends', await longest(old, ofOld), 'ms', 50),
      row('… longest task on the device that receives', await longest(young, ofYoung), 'ms', 50),
      row('… what either holds more at the end than after a tenth', growth, 'MB', 10),
    ];
  } finally {
    await world.close();
  }
}
