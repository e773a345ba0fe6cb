/*
 * Reloads one person's page while something it loads or listens to is held back, and checks that
 * the conversation is still shown and can be written in. The other person's page tells whether the
 * texts really arrive. Each test has a world of its own and closes it even when a step fails.
 */
import { expect, test } from 'vitest';
import { open, read, write } from './talk';
import { openWorld } from './world';

test('after a reload the open conversation stands before the database is open, and goes on from there', async () => {
  const world = await openWorld();
  try {
    const [{ page, context }, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    await open(page, 'Jonas');
    await open(jonas.page, 'Mara');
    await write(page, 'word 1', 'word 2');
    await expect.poll(() => read(page, 'word')).toEqual(['word 1', 'word 2']);
    // The promise runs its function at once, so this already holds the real release when the route
    // is set up.
    let openDatabase = () => {};
    const isOpen = new Promise<void>((done) => {
      openDatabase = done;
    });
    // Has to stand before the reload, as it catches only requests made after it. They wait until
    // `openDatabase` is called.
    await context.route(/@powersync/, async (route) => {
      await isOpen;
      await route.continue();
    });
    await page.reload();
    await expect.poll(() => read(page, 'word')).toEqual(['word 1', 'word 2']);
    await write(page, 'word 3');
    await expect.poll(() => read(page, 'word')).toEqual(['word 1', 'word 2', 'word 3']);
    await page.getByRole('article', { name: /word 2/ }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Pin' }).click();
    // Word 3 and the pin were both made while the requests were still held.
    openDatabase();
    await jonas.page.getByText('Mara pinned a message').waitFor();
    await expect.poll(() => read(jonas.page, 'word')).toEqual(['word 1', 'word 2', 'word 3']);
    expect(await read(page, 'word')).toEqual(['word 1', 'word 2', 'word 3']);
    await Promise.all([page.reload(), jonas.page.reload()]);
    await jonas.page.getByText('Mara pinned a message').waitFor();
    await page.getByText('You pinned a message').waitFor();
  } finally {
    await world.close();
  }
}, 120_000);

test('after a reload texts leave at once, also while the service that keeps the chats in step doesn’t answer', async () => {
  const world = await openWorld();
  try {
    const [{ page }, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    await open(page, 'Jonas');
    await open(jonas.page, 'Mara');
    await write(page, 'word 1');
    await expect.poll(() => read(jonas.page, 'word')).toEqual(['word 1']);
    // After so long it is no longer waited for.
    await page.addInitScript(() => {
      const later = window.setTimeout;
      // Only timers of exactly 5000 ms are stretched, to 100 s. That is longer than the 60 s this
      // test may take, so they don't fire within it.
      window.setTimeout = ((run: () => void, ms?: number, ...given: []) => later(run, ms === 5000 ? 100_000 : ms, ...given)) as never;
    });
    const letRowsThrough = world.server.controls.holdSyncStreams();
    await page.reload();
    await write(page, 'word 2');
    await expect.poll(() => read(jonas.page, 'word')).toEqual(['word 1', 'word 2']);
    // Let go only after word 2 has reached Jonas, which shows that sending didn't wait for the
    // streams.
    letRowsThrough();
  } finally {
    await world.close();
  }
}, 60_000);
