import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { attach } from './attach';
import { makeFile, makePhoto, makeSong, makeVideo } from './made-files';
import { open } from './talk';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
let mara: Page;
let windows: [Page, Page, Page];

beforeAll(async () => {
  world = await openWorld();
  const [friend, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
  mara = friend.page;
  windows = [jonas.page, await jonas.context.newPage(), await jonas.context.newPage()];
  await open(mara, 'Jonas');
  for (const page of windows) {
    if (page !== jonas.page) await page.goto(world.address);
    await open(page, 'Mara');
  }
}, 120_000);
afterAll(() => world?.close());

const message = (page: Page, words: string) => page.getByRole('article', { name: new RegExp(words) }).filter({ visible: true });
const offers = (page: Page, words: string) => message(page, words).getByRole('button', { name: /^Download/ });
async function send(words: string) {
  await mara.getByPlaceholder(/^Message /).fill(words);
  await mara.getByRole('button', { name: 'Send', exact: true }).click();
}
/** How many pictures in there have been drawn. */
const pictures = (page: Page, words: string) =>
  expect.poll(() =>
    message(page, words)
      .locator('img')
      .evaluateAll((images) => images.filter((image) => (image as HTMLImageElement).naturalWidth > 0).length),
  );

test('what a friend sends opens in each of three windows, whichever has downloaded it, also when another one was closed', async () => {
  await attach(mara, 'Select Photos & Videos', [await makePhoto(mara, 1), await makeVideo(mara)]);
  await send('from the lake');
  await attach(mara, 'Select Files', [makeFile('tickets.pdf', 5000)]);
  await send('for the train');
  await attach(mara, 'Select Files', [makeSong('waltz.wav', 2)]);
  await send('for the evening');
  await mara.getByRole('button', { name: 'Record voice note' }).click();
  await expect.poll(() => mara.getByRole('timer').textContent()).toContain('00:02');
  await mara.getByRole('button', { name: 'Stop recording' }).click();
  await send('and listen');

  const [first, second, third] = windows;
  for (const [at, words] of ['from the lake', 'for the train', 'for the evening', 'and listen'].entries()) {
    for (const page of windows) await offers(page, words).waitFor({ timeout: 60_000 });
    await offers(at % 2 ? first : second, words).click();
    for (const page of windows) await expect.poll(() => offers(page, words).count()).toBe(0);
  }
  await first.close();
  await second.context().setOffline(true);
  for (const page of [third, second]) {
    for (const words of ['for the evening', 'and listen']) {
      await message(page, words).getByRole('button', { name: 'Play' }).click();
      await message(page, words).getByRole('button', { name: 'Pause' }).waitFor();
    }
    await pictures(page, 'from the lake').toBe(2);
    await message(page, 'from the lake')
      .getByRole('button', { name: /^Photo/ })
      .click();
    await page.getByRole('button', { name: '2 of 2' }).click();
    await expect
      .poll(() => page.locator('video').evaluateAll((videos) => videos.some((video) => (video as HTMLVideoElement).duration > 0)))
      .toBe(true);
    await page.getByRole('button', { name: 'Close' }).click();
    const opening = page.waitForEvent('popup');
    await message(page, 'for the train').getByRole('button', { name: 'tickets.pdf' }).click();
    await (await opening).close();
  }
  await second.context().setOffline(false);
}, 180_000);

test('a small picture that each window has fetched can be drawn in all of them, also later', async () => {
  await attach(mara, 'Select Photos & Videos', [await makePhoto(mara, 3)]);
  await send('the bridge');
  const [, ...left] = windows;
  for (const page of left) await pictures(page, 'the bridge').toBe(1);
  for (const page of left) {
    const drawn = message(page, 'the bridge').locator('img');
    expect(await drawn.evaluate((image) => fetch((image as HTMLImageElement).src).then(({ ok }) => ok))).toBe(true);
  }
}, 60_000);

test('a photo whose small picture failed once shows it when its chat is opened again', async () => {
  const [, page] = windows;
  // What one window has, all have.
  await page
    .context()
    .route('**/media/**', (route) => (route.request().method() === 'GET' ? route.fulfill({ status: 503 }) : route.fallback()));
  const failed = page.waitForResponse((answer) => answer.status() === 503);
  await attach(mara, 'Select Photos & Videos', [await makePhoto(mara, 2)]);
  await send('the sunset');
  await message(page, 'the sunset').waitFor();
  await failed;
  await page.context().unroute('**/media/**');
  await page.getByRole('button', { name: 'Back' }).last().click();
  await open(page, 'Mara');
  await pictures(page, 'the sunset').toBe(1);
}, 60_000);
