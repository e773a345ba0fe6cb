/*
 * Runs two real browsers and measures what a 200 MB file costs in memory and time on its way from
 * one to the other, then how one page copes with sending ten large photos. `measure` signs two
 * people in with profiles inside a temporary folder, and the paths of those profiles are what
 * later finds the browsers' processes in `/proc`. The file goes first, between the start of
 * `watch` and the call of the function it gives back. Only then does `tenPhotos` run in the
 * sender's page, so that its memory stays out of the first figure.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { mkdtemp, open, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type BrowserContext, chromium, type Page } from 'playwright';
import { makePhoto } from '../e2e/made-files';
import { openWorld } from '../e2e/world';
import { readsFirst } from '../test/reads-first';
import { attach } from './attach';

export const needsWebBuild = true;

const MB = 1 << 20;
const SIZE_MB = 200;

/** The most that a process of a profile has held lately, which only Linux tells. */
function lately(profile: string): number {
  // A browser started with a profile has the profile's path in its command line, which is how its
  // processes are told from the others. Entries of `/proc` that aren't processes drop out here
  // too.
  const held = readdirSync('/proc').flatMap((id) => {
    try {
      if (!readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(profile)) return [];
      // The kernel gives this mark in kB, so 512000 becomes 500 MB. A process without the line
      // counts as 0.
      return Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.[1] ?? 0) / 1024;
    } catch {
      // A process may end between the listing and the reading. It then counts for nothing instead
      // of ending the whole measurement.
      return [];
    }
  });
  // The largest single process, not the sum of them. The 0 in front keeps the result from being
  // -Infinity when no process matches.
  return Math.max(0, ...held);
}

/** Gives the most that has been held until then. Chromium sets its own mark back now and then, so looking once isn't enough. */
function watch(profiles: string[]) {
  let most = 0;
  const look = () => {
    most = Math.max(most, ...profiles.map(lately));
  };
  const timer = setInterval(look, 500);
  return () => {
    clearInterval(timer);
    // One last look catches a peak that came after the last tick of the timer.
    look();
    return most;
  };
}

/** With a profile on the disk: private windows keep their files in memory. */
async function enter(world: Awaited<ReturnType<typeof openWorld>>, alias: string, profile: string) {
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: process.env.CHROME_PATH,
    viewport: { width: 390, height: 780 },
  });
  // Has to be added before the page goes anywhere, because such scripts run only in documents that
  // load afterwards.
  await context.addInitScript(readsFirst, true);
  const page = await context.newPage();
  await page.goto(world.address);
  await world.signIn(page, alias);
  return { context, page };
}

async function largeFile(folder: string) {
  const path = join(folder, 'large.bin');
  const file = await open(path, 'w');
  const slice = Buffer.alloc(MB);
  // One buffer of 1 MB is filled anew for each write, so the test itself never holds the whole
  // file. The write must be awaited before the next fill, or the bytes would change under it. With
  // 200 rounds the fill bytes run from 0 to 199, so no two slices are alike.
  for (let at = 0; at < SIZE_MB; at++) await file.write(slice.fill(at));
  await file.close();
  return path;
}

/** How soon ten photos of 12 megapixels have their places, and the longest time for which the page stands still from the pick until they left. */
async function tenPhotos(page: Page, folder: string) {
  // The photos are made side by side, yet the paths keep the order of their numbers.
  const paths = await Promise.all(
    Array.from({ length: 10 }, async (_, number) => {
      const { name, buffer } = await makePhoto(page, number, 4000, 3000);
      await writeFile(join(folder, name), buffer);
      return join(folder, name);
    }),
  );
  // The tally hangs on `window` because the later calls into the page must reach the same object.
  // Observing starts before the pick, so the work of adding the photos counts as well. Browsers
  // report only tasks of 50 ms or more this way, so a smooth run leaves `longest` at 0.
  await page.evaluate(() => {
    const seen = { frames: 0, longest: 0 };
    Object.assign(window, { seen });
    new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) seen.longest = Math.max(seen.longest, duration);
    }).observe({ type: 'longtask' });
  });
  await attach(page, 'Select Photos & Videos', paths, 'ten photos');
  await page.waitForTimeout(1000);
  await page.evaluate(() => {
    const { seen } = window as unknown as { seen: { frames: number } };
    // Counts a frame before it looks, so photos that have their places at the first look give 1,
    // and at the third look 3.
    const look = () => {
      seen.frames++;
      if (!document.querySelector('[role=article][aria-label*="ten photos"] [role=button]')) requestAnimationFrame(look);
    };
    // The counting starts with the frame after the click, inside the page, so the way of the
    // test's command to the browser adds no frames.
    document.querySelector('[aria-label=Send]')?.addEventListener('click', () => requestAnimationFrame(look), { once: true });
  });
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  await page.getByRole('article', { name: /ten photos.*(sent|delivered|read)/ }).waitFor({ timeout: 300_000 });
  return page.evaluate(() => (window as unknown as { seen: { frames: number; longest: number } }).seen);
}

export async function measure() {
  const world = await openWorld();
  const folder = await mkdtemp(join(tmpdir(), 'mivra-large-'));
  const contexts: BrowserContext[] = [];
  try {
    const profiles = ['mara', 'jonas'].map((name) => join(folder, name)) as [string, string];
    const [mara, jonas] = await Promise.all([enter(world, 'Mara', profiles[0]), enter(world, 'Jonas', profiles[1])]);
    contexts.push(mara.context, jonas.context);
    await mara.page.getByRole('button', { name: /Jonas/ }).click();
    await jonas.page.getByRole('button', { name: /Mara/ }).click();
    // Taken when both are signed in and the chats are opened, before the file moves. The smaller
    // of the two is the base: with 300 and 340 MB before and a peak of 700 MB, the growth is 400
    // MB.
    const before = Math.min(...profiles.map(lately));
    // Written before the clock and the watching start, so that making the file isn't measured.
    const path = await largeFile(folder);

    const mostHeld = watch(profiles);
    const start = performance.now();
    await attach(mara.page, 'Select Files', [path], 'a large one');
    await mara.page.getByRole('button', { name: 'Send', exact: true }).click();
    const message = jonas.page.getByRole('article', { name: /a large one/ });
    // The click waits for the button to appear, so it also covers the time until the message has
    // arrived.
    await message.getByRole('button', { name: 'Download' }).click({ timeout: 600_000 });
    // The pattern matches a button whose name merely contains the word, so a changed label that
    // still has it doesn't end the wait too early.
    await message.getByRole('button', { name: /Download/ }).waitFor({ state: 'detached', timeout: 600_000 });
    const seconds = (performance.now() - start) / 1000;
    const held = mostHeld() - before;
    // Afterwards: a photo that is drawn takes 50 MB, and that isn't what is measured above.
    const photos = await tenPhotos(mara.page, folder);
    return [
      {
        name: 'ten photos of 12 megapixels: frames until they have their places',
        value: photos.frames,
        unit: 'frames',
        budget: '1',
        ok: photos.frames <= 1,
      },
      {
        name: '… and the longest task of the page from the pick until they are sent',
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
    // The browsers close before the folder goes, since their profiles lie in it.
    for (const context of contexts) await context.close();
    await world.close();
    await rm(folder, { recursive: true });
  }
}
