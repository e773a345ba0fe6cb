import type { CDPSession, Page } from 'playwright';
import { openWorld } from '../e2e/world';

export const needsWebBuild = true;

/** A fifth of what a month has, or the measuring would take as long as everything else together. */
const [CALLS, OPENINGS, TUNNELS] = [20, 60, 20];
const WARM_UP = 10;

/** Counts what runs by itself on the page. */
const COUNT_TIMERS = `
  globalThis.fired = 0;
  for (const name of ['setTimeout', 'setInterval', 'requestAnimationFrame']) {
    const start = globalThis[name];
    globalThis[name] = (run, ...rest) => start((...given) => { globalThis.fired++; return run(...given); }, ...rest);
  }
`;

/** What the page's objects take. The browser goes on translating scripts that run often, which says nothing about what is left behind. */
async function megabytes(devtools: CDPSession) {
  const chunks: string[] = [];
  const keep = ({ chunk }: { chunk: string }) => chunks.push(chunk);
  devtools.on('HeapProfiler.addHeapSnapshotChunk', keep);
  await devtools.send('HeapProfiler.takeHeapSnapshot', { reportProgress: false });
  devtools.off('HeapProfiler.addHeapSnapshotChunk', keep);
  const { snapshot, nodes }: { snapshot: { meta: { node_fields: string[]; node_types: [string[]] } }; nodes: number[] } = JSON.parse(
    chunks.join(''),
  );
  const { node_fields: fields, node_types: kinds } = snapshot.meta;
  const [kind, size, code] = [fields.indexOf('type'), fields.indexOf('self_size'), kinds[0].indexOf('code')];
  let bytes = 0;
  for (let at = 0; at < nodes.length; at += fields.length) if (nodes[at + kind] !== code) bytes += nodes[at + size] ?? 0;
  return bytes / 1e6;
}

/** What the page holds when nothing happens on it. */
async function stateOf(page: Page) {
  // What the last tunnel has set in motion, such as a notice that fades, comes to its end by itself.
  await page.waitForTimeout(10_000);
  const fired = () => page.evaluate<number>('globalThis.fired');
  const before = await fired();
  await page.waitForTimeout(3000);
  const timers = ((await fired()) - before) / 3;
  const devtools = await page.context().newCDPSession(page);
  for (let n = 0; n < 3; n++) await devtools.send('HeapProfiler.collectGarbage');
  const state = { timers, megabytes: await megabytes(devtools), workers: page.workers().length };
  await devtools.detach();
  return state;
}

/** Somebody's tab that has been open for a month: calls, details of a group, and tunnels. */
export async function measure() {
  const world = await openWorld();
  try {
    const [{ page, context }, { page: friend }] = [await world.enter('Mara'), await world.enter('Jonas')];
    await context.addInitScript(COUNT_TIMERS);
    await page.reload();
    await friend.getByRole('button', { name: /Mara/ }).first().click();
    const press = (on: Page, name: string) => on.getByRole('button', { name, exact: true }).last().click();

    const call = async () => {
      await press(friend, 'Voice call');
      await press(page, 'Accept call');
      await page
        .getByText(/^0?0:0\d$/)
        .first()
        .waitFor();
      await press(page, 'Hang up');
      await friend.getByRole('button', { name: 'Hang up' }).waitFor({ state: 'detached' });
    };
    const open = async () => {
      await page.getByRole('heading', { name: 'Sunday hike' }).click();
      await page.getByRole('list', { name: 'Members' }).getByRole('listitem').first().waitFor();
      await press(page, 'Back');
      await page.getByPlaceholder('Message Sunday hike').waitFor();
    };
    const tunnel = async () => {
      await context.setOffline(true);
      await page.waitForTimeout(100);
      await context.setOffline(false);
      await page.waitForTimeout(400);
    };
    await page
      .getByRole('button', { name: /Sunday hike/ })
      .first()
      .click();
    // Code and buffers come with the first ones.
    for (let n = 0; n < WARM_UP; n++) for (const once of [call, open, tunnel]) await once();
    const before = await stateOf(page);
    for (let n = 0; n < CALLS; n++) await call();
    for (let n = 0; n < OPENINGS; n++) await open();
    for (let n = 0; n < TUNNELS; n++) await tunnel();
    const after = await stateOf(page);
    const [workers, timers, memory] = [
      after.workers - before.workers,
      Math.max(0, after.timers - before.timers),
      (after.megabytes - before.megabytes) * 5,
    ];
    const name = '100 calls, 300 openings of the details and 100 tunnels leave';
    return [
      { name: `${name} (by a fifth of them)`, value: memory, unit: 'MB', budget: '< 10 MB', ok: memory < 10 },
      { name: '… threads', value: workers, unit: 'workers', budget: '0', ok: workers <= 0 },
      { name: '… timers that run by themselves, each second', value: timers, unit: 'times', budget: '< 2', ok: timers < 2 },
    ];
  } finally {
    await world.close();
  }
}
