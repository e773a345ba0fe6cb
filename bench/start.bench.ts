/*
 * Measures how long the web app takes to start, and how much script it loads for that. A signed-in
 * page is reloaded at full and at quarter processor speed, and its last load also tells which
 * scripts came before the home list. After that world is closed, a second one serves first visits
 * over a slow line. Scripts put into the page note the moments themselves, so the times don't
 * include the wait for the test to notice.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { DIST } from '../e2e/web-host';
import { openWorld } from '../e2e/world';
import { slowLine } from './slow-line';

export const needsWebBuild = true;

const RELOADS = 7;
const FIRST_VISITS = 5;
const LINE = { bitsPerSecond: 5_000_000, roundTripMs: 80 };

/**
 * The median: of 7 values the one at index 3, of 5 the one at index 2. It sorts the given array in
 * place.
 */
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** As a host sends them. */
const sizeOf = (paths: string[]) =>
  paths.reduce((sum, path) => sum + gzipSync(readFileSync(join(DIST, path)), { level: 9 }).length, 0) / 1000;

/** Notes when the first chat is on the screen, counted from the moment in which the page was asked for. */
const watchList = `
  const look = () => {
    if (document.body?.innerText.includes('Sunday hike')) globalThis.listStands = performance.now();
    else requestAnimationFrame(look);
  };
  look();
`;

/** The scripts that the page itself had loaded by then; what its workers load is theirs. */
const loadedScripts = `performance.getEntriesByType('resource')
  .filter(({ initiatorType, startTime }) => initiatorType === 'script' && startTime < listStands)
  .map(({ name }) => new URL(name).pathname)`;

/** Notes when nothing covers the sign-in any more. */
const watchSignIn = `
  const look = () => {
    if (document.body?.innerText.includes('Sign in') && !document.getElementById('launch')) globalThis.canSignIn = performance.now();
    else requestAnimationFrame(look);
  };
  look();
`;

/** Somebody's first visit: nothing is in the browser yet, and everything comes over a slow line. */
async function firstVisits() {
  const world = await openWorld({ compresses: true });
  try {
    const waits: number[] = [];
    for (let n = 0; n < FIRST_VISITS; n++) {
      // A line of its own for every visit, so no bytes still under way from the last one take up
      // its width.
      const line = await slowLine(Number(new URL(world.address).port), LINE);
      // Opened on the browser itself, which gives the page a fresh context with no cache or
      // storage from earlier visits.
      const page = await world.browser.newPage();
      await page.addInitScript(watchSignIn);
      // Returns as soon as the answer begins; the waiting is left to canSignIn, not to the page's
      // load event.
      await page.goto(`http://127.0.0.1:${line.port}`, { waitUntil: 'commit' });
      await page.waitForFunction('globalThis.canSignIn');
      waits.push(await page.evaluate<number>('globalThis.canSignIn'));
      await page.close();
      line.close();
    }
    return middle(waits);
  } finally {
    await world.close();
  }
}

export async function measure() {
  const rows = [];
  const world = await openWorld();
  try {
    const { page, context } = await world.enter('Mara');
    await page.getByText('Sunday hike').waitFor();
    await page.waitForTimeout(2000);
    // Takes effect from the next load on, that is, with the first reload below.
    await page.addInitScript(watchList);
    const devtools = await context.newCDPSession(page);
    for (const { name, slower, budget } of [
      { name: 'reload until the home list stands', slower: 1, budget: 600 },
      { name: 'the same at a quarter of the processor’s speed', slower: 4, budget: 800 },
    ]) {
      // A rate of 4 makes the processor four times slower. It stays in force for all reloads of
      // the round.
      await devtools.send('Emulation.setCPUThrottlingRate', { rate: slower });
      const waits: number[] = [];
      for (let n = 0; n < RELOADS; n++) {
        // A reload brings a new global object, so listStands can't be left over from the round
        // before.
        await page.reload();
        await page.waitForFunction('globalThis.listStands');
        waits.push(await page.evaluate<number>('globalThis.listStands'));
        // Lets the work that follows the list settle, so that it doesn't run into the next reload.
        await page.waitForTimeout(1500);
      }
      const value = middle(waits);
      rows.push({ name, value, unit: 'ms', budget: `${budget} ms`, ok: value <= budget });
    }
    // Needs listStands, so it has to be read from the last reloaded page while that is still open.
    const size = sizeOf(await page.evaluate<string[]>(loadedScripts));
    rows.unshift({ name: 'script before the home list, compressed', value: size, unit: 'KB', budget: '750 KB', ok: size <= 750 });
  } finally {
    await world.close();
  }
  const value = await firstVisits();
  rows.push({
    name: 'first visit at 5 Mbit/s and 80 ms, until somebody can sign in',
    value,
    unit: 'ms',
    budget: '2000 ms',
    ok: value <= 2000,
  });
  return rows;
}
