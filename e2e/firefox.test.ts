/*
 * Somebody in Firefox and somebody in Chromium use the same world, so that what one browser sends,
 * draws or records is tried in the other. Texts, photos and voice notes go in both directions
 * through the helpers, which send on the first page and check on the second. After that come the
 * browser's back button, a reload, a second window and the logout. The chats must be open on both
 * sides before the helpers are called, and both browsers are closed even after a failure.
 */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { attach } from './attach';
import { openFirefox } from './firefox';
import { heldUpright, makePhoto } from './made-files';
import { open, read, write } from './talk';
import { openWorld } from './world';

/**
 * Hidden articles are left out, and a part of the label is enough.
 */
const message = (page: Page, words: string) => page.getByRole('article', { name: new RegExp(words) }).filter({ visible: true });
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click();

async function sendPhoto(from: Page, to: Page, words: string) {
  await attach(from, 'Select Photos & Videos', [heldUpright(await makePhoto(from, 1))]);
  await write(from, words);
  await message(to, words).getByRole('button', { name: 'Download' }).click();
  // Width by height must be 0.75, as in 600 by 800, so the picture has to arrive upright. An image
  // not yet loaded gives 0 by 0, which is NaN, and the poll goes on. The list also demands that
  // there is just one image.
  await expect
    .poll(() =>
      message(to, words)
        .locator('img')
        .evaluateAll((images) =>
          images.map((image) => (image as HTMLImageElement).naturalWidth / (image as HTMLImageElement).naturalHeight),
        ),
    )
    .toEqual([0.75]);
}

async function sendVoice(from: Page, to: Page, words: string) {
  await press(from, 'Record voice note');
  // Recording goes on until the timer shows two seconds, so that there is something to play.
  await expect.poll(() => from.getByRole('timer').textContent()).toContain('00:02');
  await press(from, 'Stop recording');
  await from.getByLabel('Delete voice note').waitFor();
  await write(from, words);
  await message(to, words).getByRole('button', { name: 'Download voice note' }).click();
  // What one browser has recorded the other must be able to begin anew.
  for (let time = 0; time < 2; time++) {
    await message(to, words).getByRole('button', { name: 'Play' }).click();
    // Nobody presses Pause: the button turns back to Play when the note has run to its end, and
    // the second round starts from there.
    await message(to, words).getByRole('button', { name: 'Pause' }).waitFor();
    await message(to, words).getByRole('button', { name: 'Play' }).waitFor();
  }
}

test.skipIf(!process.env.FIREFOX_PATH)(
  'somebody in Firefox writes, shows and says something to somebody in Chromium, comes back, opens a second window and leaves',
  async () => {
    const [world, firefox] = await Promise.all([openWorld(), openFirefox()]);
    try {
      const mara = await firefox.open(world.address);
      await world.signIn(mara, 'Mara');
      const { page: jonas, problems } = await world.enter('Jonas');
      await open(mara, 'Jonas');
      await open(jonas, 'Mara');
      await write(mara, 'word 1');
      await expect.poll(() => read(jonas, 'word')).toEqual(['word 1']);
      await write(jonas, 'word 2');
      await expect.poll(() => read(mara, 'word')).toEqual(['word 1', 'word 2']);
      // Firefox would ask her: she reads first what for.
      await mara.getByText('Keep your messages here').waitFor();
      await press(mara, 'Later');

      await sendPhoto(mara, jonas, 'from Firefox');
      await sendPhoto(jonas, mara, 'from Chromium');
      await sendVoice(mara, jonas, 'Mara speaks');
      await sendVoice(jonas, mara, 'Jonas speaks');

      // The browser's own button closes what lies above the chat, and leaves the chat where it is.
      await press(mara, 'Chat options');
      await mara.getByRole('menuitem', { name: 'Settings' }).waitFor();
      // Not awaited at once, so that the menu can be watched while the step back is under way. If
      // the page doesn't leave, goBack gives up after five seconds and the sentence takes the
      // place of the error; if it does leave, the comparison below fails.
      const leaving = mara.goBack({ timeout: 5000 }).catch(() => 'She has not left.');
      await mara.getByRole('menuitem', { name: 'Settings' }).waitFor({ state: 'detached' });
      expect(await leaving).toBe('She has not left.');

      await mara.reload();
      await message(mara, 'Jonas speaks').getByRole('button', { name: 'Play' }).waitFor();
      // The new window shares its browser context with the first one, so no second sign-in is
      // needed.
      const second = await firefox.open(world.address);
      await open(second, 'Jonas');
      await write(second, 'word 3');
      await expect.poll(() => read(jonas, 'word')).toContain('word 3');
      await expect.poll(() => read(mara, 'word')).toContain('word 3');

      await press(second, 'Back');
      await second.getByRole('tab', { name: 'You' }).click();
      await press(second, 'Settings');
      await press(second, 'Logout');
      await second.getByRole('alertdialog').getByRole('button', { name: 'Logout' }).click();
      for (const page of [second, mara]) await page.getByRole('button', { name: 'Sign in' }).waitFor();
      expect([...firefox.problems, ...problems]).toEqual([]);
    } finally {
      await firefox.close();
      await world.close();
    }
  },
  300_000,
);
