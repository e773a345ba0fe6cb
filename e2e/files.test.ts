/*
 * Sends files between two browsers while lines break and storage runs out, and looks at what the
 * other side can open. Mara has a lasting profile on disk, Jonas a private window. Both stay
 * signed in through all the flows, which run in order and expect the chat between the two to be
 * open when they start. A flow that goes elsewhere, goes offline or limits the room therefore has
 * to undo that for the next one.
 */
import { mkdtemp, open, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readsFirst } from '../test/reads-first';
import { attach } from './attach';
import { makePhoto, makeSong } from './made-files';
import { openWorld, type Person } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
let folder: string;
let mara: Page;
let jonas: Person;

// Browsers keep files in another way in private windows. Jonas has one, as everybody has in the other flows.
beforeAll(async () => {
  // The last flow waits 12 seconds so as to get past these 10. The two numbers belong together.
  world = await openWorld({ storedAfterMs: 10_000 });
  folder = await mkdtemp(join(tmpdir(), 'mivra-files-'));
  const settings = { executablePath: process.env.CHROME_PATH, viewport: { width: 390, height: 780 } };
  const profile = await chromium.launchPersistentContext(join(folder, 'profile'), settings);
  // Added before the page is made, because an init script only reaches documents that load later.
  await profile.addInitScript(readsFirst, true);
  mara = await profile.newPage();
  await mara.goto(world.address);
  await world.signIn(mara, 'Mara');
  jonas = await world.enter('Jonas');
  await mara.getByRole('button', { name: /Jonas/ }).click();
  await jonas.page.getByRole('button', { name: /Mara/ }).click();
}, 120_000);
afterAll(async () => {
  // Closed before the folder is removed, since the browser keeps its profile in there.
  await mara?.context().close();
  await world?.close();
  await rm(folder, { recursive: true, force: true });
});

/**
 * The words become a regular expression as they are, so they must be free of special signs. An
 * action on two matches throws, so a message needs words of its own.
 */
const message = (page: Page, words: string) => page.getByRole('article', { name: new RegExp(words) }).filter({ visible: true });
async function send(page: Page, words: string) {
  await page.getByPlaceholder(/^Message /).fill(words);
  await page.getByRole('button', { name: 'Send', exact: true }).click();
}
/** Chooses files and doesn't wait for anything. */
async function choose(page: Page, ...paths: string[]) {
  await page.getByRole('button', { name: 'Add attachment' }).click();
  // The wait begins before the press that opens the chooser and is awaited only after it. Awaited
  // here, it would never get to that press.
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Select Files' }).click();
  await (await chooser).setFiles(paths);
}
/**
 * Truncating an empty file to a larger size fills it with zeros, so even half a gigabyte needs no
 * content in memory.
 */
async function written(name: string, size: number) {
  const file = await open(join(folder, name), 'w');
  await file.truncate(size);
  await file.close();
  return join(folder, name);
}

test('files that are sent as soon as they are chosen arrive, in both kinds of windows and over a line that breaks', async () => {
  const [first, second] = [await written('first.zip', 12_000_000), await written('second.zip', 3_000_000)];
  for (const [from, to] of [
    [mara, jonas.page],
    [jonas.page, mara],
  ] as const) {
    const name = from === mara ? 'Mara' : 'Jonas';
    await choose(from, first);
    await send(from, `the first of ${name}`);
    await message(from, `the first of ${name}`).waitFor();
    await choose(from, second);
    await send(from, `the second of ${name}`);
    await message(from, `the second of ${name}`).waitFor();
    // Only the sender loses the line, right after the message shows up, when its file may still be
    // on the way.
    await from.context().setOffline(true);
    await from.waitForTimeout(300);
    await from.context().setOffline(false);
    for (const which of ['first', 'second']) {
      // It opens only when it is what was sent.
      const offer = message(to, `the ${which} of ${name}`).getByRole('button', { name: /^Download/ });
      // The click itself waits up to a minute for the button, so the upload needs no wait of its
      // own.
      await offer.click({ timeout: 60_000 });
      await offer.waitFor({ state: 'detached', timeout: 60_000 });
    }
  }
}, 120_000);

test('"Download" brings all of five photos, also when the line breaks meanwhile', async () => {
  await attach(mara, 'Select Photos & Videos', await Promise.all([1, 2, 3, 4, 5].map((number) => makePhoto(mara, number))));
  await send(mara, 'five photos');
  const offer = message(jonas.page, 'five photos').getByRole('button', { name: /^Download/ });
  await offer.click({ timeout: 60_000 });
  await jonas.context.setOffline(true);
  await jonas.page.waitForTimeout(300);
  await jonas.context.setOffline(false);
  await offer.waitFor({ state: 'detached', timeout: 60_000 });
  // Without a line the viewer can only show what is already on the device. The fifth photo and the
  // missing "Download" then tell that all of them were stored.
  await jonas.context.setOffline(true);
  await message(jonas.page, 'five photos').getByRole('button', { name: /photo/i }).first().click();
  await jonas.page.getByRole('button', { name: '5 of 5' }).click();
  await jonas.page.locator('[aria-current=true][aria-label="5 of 5"]').waitFor();
  expect(await jonas.page.getByRole('button', { name: 'Download' }).filter({ visible: true }).count()).toBe(0);
  await jonas.context.setOffline(false);
  await jonas.page.getByRole('button', { name: 'Close' }).click();
}, 120_000);

test('what is too large is refused when it is chosen; what finds no room stays until there is some', async () => {
  // 500 * 1024 * 1024 is 524,288,000, so this is one byte too many.
  await choose(mara, await written('huge.zip', 524_288_001));
  await mara.getByText('exceeds the maximum limit of 500MB').waitFor();
  await mara.getByRole('button', { name: 'OK' }).click();
  await expect.poll(() => mara.getByRole('button', { name: 'Remove' }).count()).toBe(0);

  const device = await mara.context().newCDPSession(mara);
  const origin = new URL(world.address).origin;
  // The browser now grants this origin 1000 bytes, far less than the 200,000 of the file. The same
  // command without quotaSize brings back the usual room.
  await device.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1000 });
  await choose(mara, await written('late.txt', 200_000));
  await mara.getByText('No room left on this device').waitFor();
  await mara.getByRole('button', { name: 'OK' }).click();
  await mara.getByPlaceholder(/^Message /).fill('there is room again');
  await device.send('Storage.overrideQuotaForOrigin', { origin });
  // The file isn't chosen again: it has to have stayed with the message since it was refused.
  await mara.getByRole('button', { name: 'Send', exact: true }).click();
  await message(jonas.page, 'there is room again').getByRole('button', { name: 'late.txt' }).waitFor({ timeout: 60_000 });
  expect(jonas.problems).toEqual([]);
}, 120_000);

test('what goes to others from the "Forward" screen can be seen there: a song, a place, and a file that has to wait for room', async () => {
  const context = mara.context();
  await context.grantPermissions(['geolocation']);
  await context.setGeolocation({ latitude: 47.37, longitude: 8.54 });
  await send(mara, 'pass it on');
  await message(mara, 'pass it on').click({ button: 'right' });
  await mara.getByRole('menuitem', { name: 'Forward' }).click();
  await mara.getByRole('checkbox', { name: 'Sunday hike' }).click();

  // The last one belongs to the "Forward" screen; the chat behind it has a button with the same
  // name.
  await mara.getByRole('button', { name: 'Add attachment' }).last().click();
  await mara.getByRole('button', { name: 'Share Current Location' }).click();
  // The place goes out at once, without "Send". Jonas must later find it exactly once, although a
  // message with a file follows.
  await mara.getByText('Your location is on its way to Sunday hike').waitFor();

  await attach(mara, 'Select Files', [makeSong('waltz.wav', 2)]);
  // The song is only played and then taken out again, so it isn't among what is sent below.
  await mara.getByRole('button', { name: 'Play' }).filter({ visible: true }).click();
  await mara
    .getByRole('button', { name: /^(Delete|Remove)/ })
    .filter({ visible: true })
    .click();

  const device = await context.newCDPSession(mara);
  const origin = new URL(world.address).origin;
  await device.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1000 });
  await choose(mara, await written('wide.txt', 200_000));
  await mara.getByText('No room left on this device').waitFor();
  await mara.getByRole('button', { name: 'OK' }).click();
  await device.send('Storage.overrideQuotaForOrigin', { origin });
  await mara.getByPlaceholder('Add a message').fill('with the route');
  await mara.getByRole('button', { name: 'Send' }).last().click();
  await message(mara, 'with the route').waitFor();

  await jonas.page.getByRole('button', { name: 'Back' }).click();
  await jonas.page.getByRole('button', { name: /Sunday hike/ }).click();
  await message(jonas.page, 'with the route').getByRole('button', { name: 'wide.txt' }).waitFor({ timeout: 60_000 });
  expect(await message(jonas.page, 'Location').count()).toBe(1);
  // Brings both back to their common chat, where the next flow begins.
  for (const [page, name] of [
    [jonas.page, /Mara/],
    [mara, /Jonas/],
  ] as const) {
    await page.getByRole('button', { name: 'Back' }).last().click();
    await page.getByRole('button', { name }).click();
  }
}, 120_000);

test('who receives on a full device reads why nothing comes, and has everything once there is room', async () => {
  await attach(jonas.page, 'Select Photos & Videos', [await makePhoto(jonas.page, 6)]);
  await send(jonas.page, 'the last that found room');
  // The message has to be here before the room is gone. Its photo isn't downloaded yet, which is
  // tried below both without and with room.
  await message(mara, 'the last that found room').waitFor();
  const device = await mara.context().newCDPSession(mara);
  const origin = new URL(world.address).origin;
  // The browser asks how much room there is when it opens its database anew.
  await mara.goto('about:blank');
  await device.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1000 });
  await mara.waitForTimeout(3000);
  await mara.goto(world.address);
  await send(jonas.page, 'the first without room');
  // Waits for the notice and closes it. It is used twice, as the notice has to come back when the
  // app is opened again.
  const isTold = async () => {
    await mara.getByText('New messages wait until there is some').waitFor();
    await mara.getByRole('button', { name: 'OK' }).click();
  };
  await isTold();
  // What was there can still be read.
  await mara.getByRole('button', { name: /Jonas/ }).click();
  await message(mara, 'the last that found room')
    .getByRole('button', { name: /^Download/ })
    .click();
  await mara.getByText('nothing more can be downloaded').waitFor();
  // So long after the server takes what it has handed over for stored.
  await mara.waitForTimeout(12_000);
  await send(jonas.page, 'the second without room');
  await mara.goto(world.address);
  await isTold();
  await device.send('Storage.overrideQuotaForOrigin', { origin });
  await mara.getByRole('button', { name: /Jonas.*the second without room/ }).waitFor({ timeout: 60_000 });
  // Offline, the chat can only show what the device has stored. So the first message did come
  // again, although the server had long taken it for stored.
  await mara.context().setOffline(true);
  await mara.getByRole('button', { name: /Jonas/ }).click();
  await message(mara, 'the first without room').waitFor();
  await mara.context().setOffline(false);
  const offer = message(mara, 'the last that found room').getByRole('button', { name: /^Download/ });
  await offer.click();
  await offer.waitFor({ state: 'detached' });
}, 120_000);
