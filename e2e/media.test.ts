/*
 * Sends photos, files, voice notes and a video between two windows and checks that they arrive,
 * open and stay. Mara and Jonas enter once and keep their windows through all tests, so the order
 * counts: later tests wait for messages and open files from earlier ones. The words sent along
 * with a file are the handle by which both windows find its message. Reloading and then going
 * offline shows what a device has really kept.
 */
import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { attach } from './attach';
import { makeFile, makePhoto, makeSong, makeVideo } from './made-files';
import { openWorld, type Person } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
let mara: Person;
let jonas: Person;
beforeAll(async () => {
  world = await openWorld();
  [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
  await mara.page.getByRole('button', { name: /Jonas/ }).click();
  await jonas.page.getByRole('button', { name: /Mara/ }).click();
}, 120_000);
// The windows are shared, so a test that fails while offline would otherwise leave the next one
// without a line.
beforeEach(() => Promise.all([mara, jonas].map(({ context }) => context.setOffline(false))));
afterAll(() => world?.close());

async function send(page: Page, words: string) {
  await page.getByPlaceholder(/^Message /).fill(words);
  await page.getByRole('button', { name: 'Send', exact: true }).click();
}
/**
 * The words become a pattern and there is no `last()`, so they must fit a single visible message;
 * for an action, a second match is an error.
 */
const message = (page: Page, words: string) => page.getByRole('article', { name: new RegExp(words) }).filter({ visible: true });
/**
 * The accessible name of a message also carries its state, such as 'failed', which is why the
 * label is polled. The caller adds the matcher.
 */
const status = (page: Page, words: string) => expect.poll(() => message(page, words).getAttribute('aria-label'));
/** Whether all pictures in there have been drawn. */
const pictures = (page: Page, words: string) =>
  expect.poll(() =>
    message(page, words)
      .locator('img')
      .evaluateAll((images) => images.filter((image) => (image as HTMLImageElement).naturalWidth > 0).length),
  );

test('photos are there at once, for the other in a moment, full screen with a press, and after a reload', async () => {
  const photos = await Promise.all([1, 2, 3].map((number) => makePhoto(mara.page, number)));
  await attach(mara.page, 'Select Photos & Videos', photos);
  await send(mara.page, 'the lake');
  await pictures(mara.page, 'the lake').toBe(3);
  await pictures(jonas.page, 'the lake').toBe(3);
  // Jonas sees three pictures before he has downloaded anything, so counting them proves no
  // download. That is shown by the disappearance of the Download buttons.
  await message(jonas.page, 'the lake').getByRole('button', { name: 'Download' }).click();
  await expect
    .poll(() =>
      message(jonas.page, 'the lake')
        .getByRole('button', { name: /Download/ })
        .count(),
    )
    .toBe(0);

  await jonas.page.reload();
  await message(jonas.page, 'the lake').waitFor();
  // The line is cut only after the message is there again. The pictures then have to come from
  // what the browser has kept.
  await jonas.context.setOffline(true);
  await pictures(jonas.page, 'the lake').toBe(3);
  await message(jonas.page, 'the lake').getByRole('button').first().click();
  await jonas.page.getByRole('button', { name: '1 of 3' }).waitFor();
  await jonas.page.keyboard.press('ArrowRight');
  await jonas.page.locator('[aria-current=true][aria-label="2 of 3"]').waitFor();
  await jonas.context.setOffline(false);
  // The waiting begins before the press, because an event that fires earlier would be missed. The
  // same order is used for every download and popup here.
  const saving = jonas.page.waitForEvent('download');
  await jonas.page.getByRole('button', { name: 'Save' }).click();
  // The photos were made as 'DSC_1.JPG' and so on. The pattern minds its case, so the saved file
  // must have a name with a small ending.
  expect((await saving).suggestedFilename()).toMatch(/\.jpg$/);

  // Loaded anew, it still stands above its conversation. Whoever closes it has thought better of the answer.
  await jonas.page.reload();
  await jonas.page.getByRole('button', { name: 'Reply' }).click();
  await jonas.page.getByRole('button', { name: 'Close' }).click();
  await message(jonas.page, 'the lake').getByRole('button').first().click();
  await jonas.page.getByRole('button', { name: '2 of 3' }).click();
  expect(await jonas.page.getByRole('group', { name: 'Answer' }).count()).toBe(0);

  // An answer from there quotes the picture, and leads back to the conversation.
  await jonas.page.getByRole('button', { name: 'Reply' }).click();
  // The focused element has to be the field of the conversation, since the words that follow are
  // typed without a click.
  await expect.poll(() => jonas.page.evaluate(() => document.activeElement?.getAttribute('placeholder'))).toBe('Message Mara');
  await jonas.page.keyboard.type('what a view');
  await jonas.page.getByRole('button', { name: 'Send', exact: true }).filter({ visible: true }).last().click();
  await message(jonas.page, 'what a view').waitFor();
  await pictures(mara.page, 'what a view').toBe(1);
}, 120_000);

test('files of any size arrive as they were, under their own names', async () => {
  // The sizes cover an ordinary file, an empty one and one of 50 million bytes, which explains the
  // long time limits below.
  const files = [makeFile('report.pdf', 90_000), makeFile('nothing.txt', 0), makeFile('large.zip', 50_000_000)];
  for (const file of files) {
    await attach(mara.page, 'Select Files', [file]);
    await send(mara.page, `take ${file.name}`);
    // The press waits until the message has arrived with its button, so its limit covers the
    // sender's upload as well.
    await message(jonas.page, `take ${file.name}`).getByRole('button', { name: 'Download' }).click({ timeout: 120_000 });
    const button = message(jonas.page, `take ${file.name}`).getByRole('button', { name: file.name });
    await message(jonas.page, `take ${file.name}`)
      .getByRole('button', { name: /Download/ })
      .waitFor({ state: 'detached', timeout: 120_000 });
    // Once downloaded, the PDF and the text open in a window of their own, while the archive is
    // saved. Only the saved one can be compared byte for byte.
    if (!file.name.endsWith('zip')) {
      const opening = jonas.page.waitForEvent('popup');
      await button.click();
      await (await opening).close();
      continue;
    }
    const downloading = jonas.page.waitForEvent('download');
    await button.click();
    const saved = await downloading;
    expect(saved.suggestedFilename()).toBe(file.name);
    // `path()` waits until the download has finished, so the comparison never reads half a file.
    expect((await readFile(await saved.path())).equals(file.buffer)).toBe(true);
  }
}, 300_000);

test('a recording that went wrong leaves nothing, and one that went well can leave unheard', async () => {
  // Counts the voice notes that Jonas has not downloaded yet. The number before is the measure, as
  // the conversation is shared with the other tests.
  const notes = jonas.page.getByRole('button', { name: 'Download voice note' });
  const before = await notes.count();
  await mara.page.getByRole('button', { name: 'Record voice note' }).click();
  // A second has to be on the timer, so that there is a real recording to discard.
  await expect.poll(() => mara.page.getByRole('timer').textContent()).toContain('00:01');
  await mara.page.getByRole('button', { name: 'Discard recording' }).click();
  await mara.page.getByRole('button', { name: 'Record voice note' }).click();
  await expect.poll(() => mara.page.getByRole('timer').textContent()).toContain('00:01');
  await mara.page.getByRole('button', { name: 'Send' }).click();
  // One more, not two: the discarded recording must not arrive together with the sent one.
  await expect.poll(() => notes.count(), { timeout: 30_000 }).toBe(before + 1);
  await mara.page.getByRole('button', { name: 'Record voice note' }).waitFor();
  // The record button is back and nothing is left to delete, so the sent recording doesn't linger
  // as a draft.
  expect(await mara.page.getByRole('button', { name: 'Delete voice note' }).count()).toBe(0);
}, 90_000);

test('a voice note is recorded with a press, heard, sent and played', async () => {
  await mara.page.getByRole('button', { name: 'Record voice note' }).click();
  await expect.poll(() => mara.page.getByRole('timer').textContent()).toContain('00:02');
  await mara.page.getByRole('button', { name: 'Stop recording' }).click();
  await mara.page.getByRole('button', { name: 'Play' }).click();
  await mara.page.getByRole('button', { name: 'Pause' }).waitFor();
  await send(mara.page, 'listen');
  await message(jonas.page, 'listen').getByRole('button', { name: 'Download voice note' }).click();
  await message(jonas.page, 'listen').getByRole('button', { name: 'Speed 1x' }).click();
  await message(jonas.page, 'listen').getByRole('button', { name: 'Play' }).click();
  await message(jonas.page, 'listen').getByRole('button', { name: 'Pause' }).waitFor();
  // Play comes back without a press on Pause, which means that the note has run to its end.
  await message(jonas.page, 'listen').getByRole('button', { name: 'Play' }).waitFor();

  // It stays, as the documents do.
  await jonas.page.reload();
  await message(jonas.page, 'listen').waitFor();
  await jonas.context.setOffline(true);
  // A press in the very moment in which the list grows reaches nothing: people press again.
  const [play, pause] = ['Play', 'Pause'].map((name) => message(jonas.page, 'listen').getByRole('button', { name }));
  await expect
    .poll(async () => {
      // Play is pressed only while it shows. Once the note runs, Pause has taken its place, and a
      // further round doesn't stop it.
      if (await play?.isVisible()) await play?.click();
      return pause?.isVisible();
    })
    .toBe(true);
  const opening = jonas.page.waitForEvent('popup');
  // This is the report from the earlier test, already downloaded there, so it has to open without
  // a line.
  await message(jonas.page, 'take report.pdf').getByRole('button', { name: 'report.pdf' }).click();
  await (await opening).close();
  await jonas.context.setOffline(false);
}, 120_000);

test('what is sent in a tunnel arrives after it; when one of three is refused, a press sends it again', async () => {
  // Nothing that it takes to send a photo has been loaded yet.
  await mara.page.reload();
  // Waits for the note of the test before: the conversation must be on the screen before the line
  // is cut.
  await message(mara.page, 'listen').waitFor();
  await mara.context.setOffline(true);
  // Both are drawn inside the page, which works offline too.
  await attach(mara.page, 'Select Photos & Videos', [await makeVideo(mara.page), await makePhoto(mara.page, 7)]);
  await send(mara.page, 'from the tunnel');
  // The sender sees a picture for the video and one for the photo while nothing can leave yet.
  await pictures(mara.page, 'from the tunnel').toBe(2);
  await mara.context.setOffline(false);
  await pictures(jonas.page, 'from the tunnel').toBe(2);

  const photos = await Promise.all([4, 5, 6].map((number) => makePhoto(mara.page, number)));
  await attach(mara.page, 'Select Photos & Videos', photos);
  // Set after the photos are attached and just before they are sent, so that the refusal meets the
  // sending.
  world.server.controls.refuseChanges(400, { path: '/graphql' });
  await send(mara.page, 'three more');
  await status(mara.page, 'three more').toMatch(/failed/);
  await mara.page.getByRole('button', { name: 'Not sent: what to do' }).click();
  await mara.page.getByRole('button', { name: 'Retry' }).click();
  await pictures(jonas.page, 'three more').toBe(3);
  // These lists belong to the windows that have been open since the beginning, so problems from
  // the earlier tests show up here as well.
  expect([...mara.problems, ...jonas.problems]).toEqual([]);
}, 120_000);

test('who signs out and gets their history back from another device opens all that they had sent', async () => {
  const laptop = await world.enter('Mara');
  await attach(mara.page, 'Select Photos & Videos', [await makePhoto(mara.page, 8)]);
  await attach(mara.page, 'Select Files', [makeSong('waltz.wav', 3), makeFile('tickets.pdf', 5000)]);
  await send(mara.page, 'for the journey');
  // The history will come from the laptop, so it must have the message before the other window
  // signs out.
  await laptop.page.getByRole('button', { name: /Jonas.*for the journey/ }).waitFor();

  const press = (name: string | RegExp) => mara.page.getByRole('button', { name }).filter({ visible: true }).last().click();
  await press('Back');
  await mara.page.getByRole('tab', { name: 'You' }).click();
  await press('Settings');
  await press('Logout');
  await mara.page.getByRole('alertdialog').getByRole('button', { name: 'Logout' }).click();
  await world.signIn(mara.page, 'Mara');
  await mara.page.getByRole('tab', { name: 'You' }).click();
  // The steps lead one into the next, and each press waits for the button that the previous one
  // brings.
  for (const name of ['Settings', 'Devices', /Online/, 'Start Sync']) await press(name);
  // The laptop has to agree before anything is handed over.
  await laptop.page.getByRole('button', { name: 'Send', exact: true }).click();
  // Nobody has said yet that the laptop is hers.
  await press('Same Number');
  await mara.page.getByText(/messages synced/).waitFor({ timeout: 30_000 });
  // Loads the app anew, so that what follows is read from what the sync has stored.
  await mara.page.goto(world.address);
  await mara.page.getByRole('button', { name: /Jonas/ }).click();

  const sent = message(mara.page, 'for the journey');
  await pictures(mara.page, 'for the journey').toBe(1);
  // The message has a Download button for the song besides this one. The pattern leaves out
  // 'Download waltz.wav', because a press on two matches would be an error.
  await sent.getByRole('button', { name: /^Download(?! waltz)/ }).click();
  await sent.getByRole('button', { name: 'Download waltz.wav' }).click();
  await expect.poll(() => sent.getByRole('button', { name: /^Download/ }).count()).toBe(0);
  // From here on the song, the document and the photo must open from the device alone.
  await mara.context.setOffline(true);
  await sent.getByRole('button', { name: 'Play' }).click();
  await sent.getByRole('button', { name: 'Pause' }).waitFor();
  const opening = mara.page.waitForEvent('popup');
  await sent.getByRole('button', { name: 'tickets.pdf' }).click();
  await (await opening).close();
  // A width of 1600 is that of the photo as it was made, so a smaller preview in its place would
  // not pass.
  await sent.getByRole('button', { name: 'Photo from you' }).click();
  await expect
    .poll(() =>
      mara.page
        .locator('img')
        .filter({ visible: true })
        .last()
        .evaluate((image) => (image as HTMLImageElement).naturalWidth),
    )
    .toBe(1600);
  expect([...mara.problems, ...laptop.problems]).toEqual([]);
}, 120_000);
