/*
 * Takes one chat through backup, signing out, restoring, export, import, sync between devices and
 * a closed window, and asks at the end that three pages show the same rows. Mara has a phone and a
 * tablet, and Jonas's page is the measure for both. The backup is made midway, so corrections, a
 * deletion and several messages are newer than it. Each step relies on the state the steps before
 * it left, so none can be moved alone.
 */
import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { attach } from './attach';
import { makePhoto } from './made-files';
import { open, write } from './talk';
import { openWorld } from './world';

const PASSPHRASE = 'cherry jam on toast';
/** High enough for the whole chat. */
const TALL = { viewport: { width: 390, height: 1800 } };
/**
 * The link stands in a chat with a gap. It is waited for after the restore, pressed to start the
 * sync, and has to be gone from both devices at the end.
 */
const WAY = 'What was written here before is on your other device.';

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).last().click();
const message = (page: Page, words: string | RegExp) => page.getByRole('article', { name: words }).last();

/** In the list of chats, as unread. */
const announced = (page: Page, words: RegExp) =>
  page
    .getByRole('button', { name: words })
    .getByLabel(/unread/)
    .waitFor();

async function choose(page: Page, words: string, name: string) {
  await message(page, words).click({ button: 'right' });
  await page.getByRole('menuitem', { name, exact: true }).click();
}

/**
 * Editing uses the same field as writing. `fill` replaces the old text as a whole, and Enter then
 * goes to that field.
 */
async function correct(page: Page, words: string, text: string) {
  await choose(page, words, 'Edit');
  await page.getByPlaceholder(/^Message /).fill(text);
  await page.keyboard.press('Enter');
}

/** On the screen of the backups. */
async function importFile(page: Page, buffer: Buffer) {
  await press(page, 'Import backup');
  // Listening has to begin before the press, or the event could pass unheard.
  const choosing = page.waitForEvent('filechooser');
  await press(page, 'Import');
  await (await choosing).setFiles({ name: 'export.zip', mimeType: 'application/zip', buffer });
  await page.getByText('Restore Complete', { exact: true }).waitFor();
  await press(page, 'OK');
}

/** What stands in the open chat from top to bottom, with its reactions and pictures, in words that don't depend on who looks. */
const shown = (page: Page) =>
  page.getByRole('article').evaluateAll((articles) =>
    articles
      .map((article) => ({ article, top: article.getBoundingClientRect().top }))
      .sort((one, other) => one.top - other.top)
      .map(({ article }) => {
        // Who speaks, who deleted and how far a message got depend on the looker, so they are cut
        // off. 'You: With cherries?, read' and 'Jonas: With cherries?' both become 'With
        // cherries?'. That a message was edited stays in, and so has to agree.
        const words = (article.getAttribute('aria-label') ?? '')
          .replace(/^(You|Mara|Jonas): /, '')
          .replace(/^(You deleted this message|This message was deleted)/, 'deleted')
          .replace(/, (sent|delivered|read)$/, '');
        // Keeps labels made of one word or sign and a number, such as '❤️ 1', and leaves out those
        // of other parts.
        const reactions = [...article.querySelectorAll('[aria-label]')]
          .map((part) => part.getAttribute('aria-label'))
          .filter((label) => /^\S+ \d+$/.test(label ?? ''));
        // A picture that has not loaded measures 0 × 0, so comparing sizes also shows whether it
        // is really there.
        const pictures = [...article.querySelectorAll('img')].map(
          ({ naturalWidth, naturalHeight }) => `${naturalWidth} × ${naturalHeight}`,
        );
        return [words, ...reactions, ...pictures].join(' | ');
      }),
  );

test('who signs out, comes back, restores, imports and closes windows has the same chat as everybody else', async () => {
  const world = await openWorld({ cloudBackup: true });
  try {
    const [{ page: phone, context }, { page: jonas }] = await Promise.all([world.enter('Mara', TALL), world.enter('Jonas', TALL)]);
    await press(jonas, 'Skip for now');
    await press(phone, 'Set Up Backup');
    await phone.getByText('Create Backup Passphrase').waitFor();
    // Typed twice, each time with Enter, as the passphrase is asked for and then repeated.
    await phone.keyboard.type(`${PASSPHRASE}\n${PASSPHRASE}\n`);
    await phone.getByText('Create Backup Passphrase').waitFor({ state: 'detached' });
    await open(jonas, 'Mara');
    await write(jonas, 'The cat is fed');
    // Delivered before the tablet signs in, so for the tablet this message is older than its own
    // session.
    await message(jonas, /cat is fed.*delivered/).waitFor();
    const { page: tablet } = await world.enter('Mara', TALL);
    await tablet.getByLabel('Backup Passphrase').fill(PASSPHRASE);
    await tablet.keyboard.press('Enter');
    await tablet.getByLabel('Backup Passphrase').waitFor({ state: 'detached' });

    await announced(tablet, /The cat is fed/);

    for (const page of [phone, tablet]) await open(page, 'Jonas');
    await write(tablet, 'Hello from the tablet');
    await message(jonas, 'from the tablet').waitFor();
    await write(phone, 'I take the bux');
    await attach(phone, 'Select Photos & Videos', [await makePhoto(phone, 3)]);
    await press(phone, 'Send');
    await message(jonas, /photo/i).waitFor();
    await write(jonas, 'Forget this');
    // Has to be on the phone before the backup is made, as Jonas deletes it only afterwards.
    await message(phone, 'Forget this').waitFor();
    // The phone moves between the chat and the backups by address, so both are kept.
    const chat = phone.url();
    const backups = `${world.address}/storage-data`;
    await phone.goto(backups);
    await press(phone, 'Back Up Now');
    await phone.getByText('Backup Complete', { exact: true }).waitFor();

    // Life goes on after the backup.
    await phone.goto(chat);
    await choose(jonas, 'Forget this', 'Delete');
    await press(jonas, 'Delete for everyone');
    await correct(jonas, 'The cat is fed', 'The dog is fed');
    await correct(phone, 'I take the bux', 'I take the bus');
    await write(phone, 'And a cake');
    await message(jonas, 'And a cake').waitFor();
    await choose(jonas, 'And a cake', 'React with ❤️');
    await write(jonas, 'With cherries?');
    for (const page of [phone, tablet]) await message(page, 'With cherries?').waitFor();
    // What is read doesn't come once more, and what the tablet shows would count as read.
    await message(jonas, /With cherries\?.*, read/).waitFor();
    await press(tablet, 'Back');

    await press(phone, 'Back');
    await phone.getByRole('tab', { name: 'You' }).click();
    for (const name of ['Settings', 'Logout']) await press(phone, name);
    // The screen and the dialog both have a button of this name, so this one is looked for inside
    // the dialog.
    await phone.getByRole('alertdialog').getByRole('button', { name: 'Logout', exact: true }).click();
    await phone.getByRole('button', { name: 'Sign in' }).waitFor();
    // Written while the phone is signed out, and has to be announced there once Mara is back.
    await write(jonas, 'Are you there?');
    await world.signIn(phone, 'Mara');
    await announced(phone, /Are you there\?/);

    // The chat is open in one window while the other restores.
    await phone.getByText(/It holds your messages up to/).waitFor();
    // A page of the same context, so it shares cookies and storage with the phone's page.
    const window = await context.newPage();
    let isGone = false;
    await window.routeWebSocket(/\/socket\/websocket/, (page) => {
      const server = page.connectToServer();
      // Passes on what the window sends until `isGone` is set, and drops it from then on. What the
      // server sends still comes in.
      page.onMessage((sent) => isGone || server.send(sent));
    });
    await window.goto(chat);
    await message(window, 'Are you there?').waitFor();
    await phone.getByLabel('Passphrase', { exact: true }).fill(PASSPHRASE);
    await press(phone, 'Submit');
    await phone.getByText('Restore Complete', { exact: true }).waitFor();
    await press(phone, 'Close');
    // The restore ran in the other page, yet this window has to show its messages too. The
    // corrected texts must stand, not 'bux' and 'cat' as they were when the backup was made.
    for (const words of ['from the tablet', /the bus.*edited/, /dog is fed.*edited/, 'message was deleted'])
      await message(window, words).waitFor();
    await window.getByRole('link', { name: WAY }).waitFor();

    // Taken out here, and brought in again from her own file.
    await phone.goto(backups);
    // A page behind another one hardly moves, and its dialogs take long to open.
    await phone.bringToFront();
    await press(phone, 'Export backup');
    const saving = phone.waitForEvent('download');
    await press(phone, 'Export');
    // Read into memory because it is imported twice: first on the phone, and near the end on the
    // tablet.
    const file = await readFile(await (await saving).path());
    await window.bringToFront();
    // Deleted after the export, so the file still holds the message and the import has to bring it
    // back.
    await choose(window, 'from the tablet', 'Delete');
    await press(window, 'Delete for me');
    await message(window, 'from the tablet').waitFor({ state: 'detached' });
    await phone.bringToFront();
    await importFile(phone, file);
    await window.bringToFront();
    await message(window, 'from the tablet').waitFor();

    // From here the window shows its own message, but its socket no longer carries it out. It has
    // to reach Jonas by another way after the window has closed.
    isGone = true;
    await write(window, 'I am here');
    await message(window, 'I am here').waitFor();
    await window.close();
    await message(jonas, 'I am here').waitFor();

    // The rest comes from the tablet, and the tablet gets what was removed there too.
    await phone.goto(chat);
    await phone.getByRole('link', { name: WAY }).click();
    await phone.getByRole('button', { name: /Online/ }).click();
    await press(phone, 'Start Sync');
    // The phone asks for the sync, and the tablet has to agree before anything is sent.
    await tablet.getByRole('alertdialog').getByRole('button', { name: 'Send', exact: true }).click();
    await phone.getByText(/messages synced/).waitFor();
    await press(phone, 'Done');
    await tablet.goto(backups);
    await importFile(tablet, file);
    await tablet.goto(chat);
    await message(phone, 'With cherries?').waitFor();
    const all = await shown(jonas);
    // Nine rows: the dog, the hello from the tablet, the bus, the photo, the deleted message, the
    // cake, the cherries, 'Are you there?' and 'I am here'. A deleted message still counts as one.
    expect(all).toHaveLength(9);
    for (const page of [phone, tablet]) {
      // Asked repeatedly, since rows and pictures may still be coming in.
      await expect.poll(() => shown(page)).toEqual(all);
      expect(await page.getByRole('link', { name: WAY }).count()).toBe(0);
    }
  } finally {
    await world.close();
  }
}, 240_000);
