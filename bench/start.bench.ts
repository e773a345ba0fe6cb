import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { DIST } from '../e2e/web-host';
import { openWorld } from '../e2e/world';

export const needsWebBuild = true;

const RELOADS = 7;

/** What the page loads before it can show anything, as a host sends it. */
function firstScript() {
  const page = readFileSync(join(DIST, 'index.html'), 'utf8');
  const files = [...page.matchAll(/<script[^>]* src="([^"]+)"/g)].map(([, path = '']) => join(DIST, path));
  if (!files.length) throw new Error('The page names no script.');
  return files.reduce((sum, file) => sum + gzipSync(readFileSync(file), { level: 9 }).length, 0) / 1000;
}

/** Notes when the first chat is on the screen, counted from the moment in which the page was asked for. */
const watchList = `
  const look = () => {
    if (document.body?.innerText.includes('Sunday hike')) globalThis.listStands = performance.now();
    else requestAnimationFrame(look);
  };
  look();
`;

export async function measure() {
  const size = firstScript();
  const rows = [{ name: 'script before the home list, compressed', value: size, unit: 'KB', budget: '900 KB', ok: size <= 900 }];
  const world = await openWorld();
  try {
    const { page, context } = await world.enter('Mara');
    await page.getByText('Sunday hike').waitFor();
    await page.waitForTimeout(2000);
    await page.addInitScript(watchList);
    const devtools = await context.newCDPSession(page);
    for (const { name, slower, budget } of [
      { name: 'reload until the home list stands', slower: 1, budget: 600 },
      { name: 'the same at a quarter of the processor’s speed', slower: 4, budget: 1200 },
    ]) {
      await devtools.send('Emulation.setCPUThrottlingRate', { rate: slower });
      const waits: number[] = [];
      for (let n = 0; n < RELOADS; n++) {
        await page.reload();
        await page.waitForFunction('globalThis.listStands');
        waits.push(await page.evaluate<number>('globalThis.listStands'));
        await page.waitForTimeout(1500);
      }
      const value = waits.sort((a, b) => a - b)[RELOADS >> 1] ?? 0;
      rows.push({ name, value, unit: 'ms', budget: `${budget} ms`, ok: value <= budget });
    }
    return rows;
  } finally {
    await world.close();
  }
}
