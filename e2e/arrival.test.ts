/*
 * Checks with three signed-in pages that messages arrive in spite of new devices and repeated
 * sign-outs. Mara writes throughout; her second device and Jonas, who leaves and returns twice,
 * have to show what was written. At the end none of the pages may have noted a problem.
 */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { open, read, write } from './talk';
import { openWorld } from './world';

/**
 * Starts from an open chat, which is why it goes back first. It waits for the sign-in button, so
 * what is written afterwards meets somebody who is really gone.
 */
async function signOut(page: Page) {
  await page.getByRole('button', { name: 'Back' }).click();
  await page.getByRole('tab', { name: 'You' }).click();
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Logout' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Logout' }).click();
  await page.getByRole('button', { name: 'Sign in' }).waitFor();
}

test('what is written arrives: on a device that has just signed in, and for somebody who signs out and in again and again', async () => {
  const world = await openWorld();
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    await open(mara.page, 'Jonas');
    await open(jonas.page, 'Mara');
    await write(mara.page, 'word 1');
    await expect.poll(() => read(jonas.page, 'word')).toEqual(['word 1']);

    const tablet = await world.enter('Mara');
    await write(mara.page, 'word 2', 'word 3');
    await open(tablet.page, 'Jonas');
    // The tablet came after "word 1", so it is expected to show just the two later ones; the
    // reload then proves that they were kept.
    await expect.poll(() => read(tablet.page, 'word')).toEqual(['word 2', 'word 3']);
    await tablet.page.reload();
    await expect.poll(() => read(tablet.page, 'word')).toEqual(['word 2', 'word 3']);

    for (const [one, two] of [
      ['word 4', 'word 5'],
      ['word 6', 'word 7'],
    ] as const) {
      await signOut(jonas.page);
      await write(mara.page, one, two);
      await world.signIn(jonas.page, 'Jonas');
      await open(jonas.page, 'Mara');
      // Compares just the last two, whatever stands before them.
      await expect.poll(async () => (await read(jonas.page, 'word')).slice(-2), { timeout: 20_000 }).toEqual([one, two]);
    }
    await mara.page.getByRole('article', { name: /word 7.*read/ }).waitFor();
    // What he had read and removed doesn't come back unreadable.
    expect(await jonas.page.getByText(/can't be opened here/).count()).toBe(0);
    expect([...mara.problems, ...jonas.problems, ...tablet.problems]).toEqual([]);
  } finally {
    await world.close();
  }
}, 180_000);
