import { readFileSync } from 'node:fs';
import { mkdtemp, open, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright';
import { makePhoto } from '../e2e/made-files';
import { openWorld } from '../e2e/world';

export const needsWebBuild = true;

const MB = 1 << 20;
const SIZE_MB = 500;

/** The most that any page has held so far, which only Linux tells. */
async function mostHeld(browser: Browser): Promise<number> {
  const session = await browser.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  const held = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => readFileSync(`/proc/${id}/status`, 'utf8'));
  return Math.max(...held.map((status) => Number(/VmHWM:\s+(\d+)/.exec(status)?.[1] ?? 0) / 1024));
}

async function largeFile(folder: string) {
  const path = join(folder, 'large.bin');
  const file = await open(path, 'w');
  const slice = Buffer.alloc(MB);
  for (let at = 0; at < SIZE_MB; at++) await file.write(slice.fill(at));
  await file.close();
  return path;
}

async function attach(page: Page, option: string, paths: string[], words: string) {
  await page.getByRole('button', { name: 'Add attachment' }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: option }).click();
  await (await chooser).setFiles(paths);
  await page
    .getByRole('button', { name: 'Remove' })
    .nth(paths.length - 1)
    .waitFor({ timeout: 300_000 });
  await page.getByPlaceholder(/^Message /).fill(words);
}

/** How soon ten photos of 12 megapixels have their places, and the longest time for which the page stands still while they leave. */
async function tenPhotos(page: Page, folder: string) {
  const paths = await Promise.all(
    Array.from({ length: 10 }, async (_, number) => {
      const { name, buffer } = await makePhoto(page, number, 4000, 3000);
      await writeFile(join(folder, name), buffer);
      return join(folder, name);
    }),
  );
  await attach(page, 'Select Photos & Videos', paths, 'ten photos');
  await page.waitForTimeout(1000);
  await page.evaluate(() => {
    const seen = { frames: 0, longest: 0 };
    Object.assign(window, { seen });
    new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) seen.longest = Math.max(seen.longest, duration);
    }).observe({ type: 'longtask' });
    const look = () => {
      seen.frames++;
      if (!document.querySelector('[role=article][aria-label*="ten photos"] [role=button]')) requestAnimationFrame(look);
    };
    document.querySelector('[aria-label=Send]')?.addEventListener('click', () => requestAnimationFrame(look), { once: true });
  });
  await page.getByRole('button', { name: 'Send' }).click();
  await page.getByRole('article', { name: /ten photos.*(sent|delivered|read)/ }).waitFor({ timeout: 300_000 });
  return page.evaluate(() => (window as unknown as { seen: { frames: number; longest: number } }).seen);
}

export async function measure() {
  const world = await openWorld();
  const folder = await mkdtemp(join(tmpdir(), 'mivra-large-'));
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    await mara.page.getByRole('button', { name: /Jonas/ }).click();
    await jonas.page.getByRole('button', { name: /Mara/ }).click();
    const browser = mara.context.browser();
    if (!browser) throw new Error('The browser has gone.');
    const photos = await tenPhotos(mara.page, folder);
    const before = await mostHeld(browser);
    const path = await largeFile(folder);

    const start = performance.now();
    await attach(mara.page, 'Select Files', [path], 'a large one');
    await mara.page.getByRole('button', { name: 'Send' }).click();
    const message = jonas.page.getByRole('article', { name: /a large one/ });
    await message.getByRole('button', { name: 'Download' }).click({ timeout: 600_000 });
    await message.getByRole('button', { name: /Download/ }).waitFor({ state: 'detached', timeout: 600_000 });
    const seconds = (performance.now() - start) / 1000;
    const held = (await mostHeld(browser)) - before;
    return [
      {
        name: 'ten photos of 12 megapixels: frames until they have their places',
        value: photos.frames,
        unit: 'frames',
        budget: '1',
        ok: photos.frames <= 1,
      },
      {
        name: '… and the longest task of the page until they are sent',
        value: photos.longest,
        unit: 'ms',
        budget: '50 ms',
        ok: photos.longest <= 50,
      },
      {
        name: `a file of ${SIZE_MB} MB from one browser to the other: the most that a page held`,
        value: held,
        unit: 'MB',
        ratio: held / SIZE_MB,
        budget: '2.5 ×',
        ok: held <= 2.5 * SIZE_MB,
      },
      { name: '… encrypted, uploaded, downloaded and decrypted', value: SIZE_MB / seconds, unit: 'MB/s', budget: 'none', ok: true },
    ];
  } finally {
    await world.close();
    await rm(folder, { recursive: true });
  }
}
