/*
 * Drives browser pages that are signed in as the same person and compares what each device holds
 * or shows. The first two flows fill one device's database directly, ask for its history from a
 * second one and disturb the transfer on the way: by dropped sockets, by slow decryption and by a
 * reload. The last one changes things by hand while another device is away and looks for them once
 * it is back. Each flow opens its own world and closes it in a finally block.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { expect, test, vi } from 'vitest';
import { type Batches, inDatabase } from '../bench/inside-page';
import { befriend, fill } from '../bench/old-friends';
import { open, write } from './talk';
import { openWorld, type Person } from './world';

const MESSAGES = 5000;
/**
 * Photo n hangs on message n * 10, so the last one, 499, belongs to m004990 and still finds its
 * message among the 5000. Ten times this number has to stay within MESSAGES.
 */
const PHOTOS = 500;
/**
 * Searched for as parts of longer texts: the second is the beginning of every key that addPhotos
 * writes, so one search covers all the photos.
 */
const SECRETS = ['See you on Sunday, by the ferry', 'key-of-photo'];

async function addPhotos(database: Batches, count: number) {
  const rows = Array.from({ length: count }, (_, n) => {
    const photo = { name: `${n}.jpg`, type: 'image/jpeg', size: 1000 + n, url: `https://files.example/${n}`, status: 'uploaded' };
    // This is JSON text inside the JSON of the row, so it is stringified twice. For n = 37 the key
    // is key-of-photo-37 and the message m000370.
    const metadata = JSON.stringify({ width: 40, height: 30, e2eeAttachment: { version: 1, key: `key-of-photo-${n}` } });
    const place = { message_id: `m${String(n * 10).padStart(6, '0')}`, conversation_id: 'years', created_at: '2020-01-01T00:00:00.000Z' };
    return [`photo-${n}`, JSON.stringify({ ...photo, ...place, metadata })];
  });
  await database.executeBatch('INSERT INTO ps_data_local__message_media(id, data) VALUES (?, ?)', rows);
}

async function openDevices(page: Page) {
  await page.getByRole('tab', { name: 'You' }).click();
  for (const name of ['Settings', 'Devices']) await page.getByRole('button', { name }).click();
}

/** Every message and photo that the device holds. */
const contentsOf = (page: Page) =>
  inDatabase(
    page,
    async (database) => {
      // Ordered by id, as two devices may have stored the same rows in a different order and the
      // results are compared as one text.
      const messages = await database.getAll(
        'SELECT id, type, content, created_at, updated_at, status, sender_id, conversation_id FROM messages ORDER BY id',
      );
      return JSON.stringify([messages, await database.getAll('SELECT * FROM message_media ORDER BY id')]);
    },
    null,
  );

test('years with photos move to a new device, also over a broken connection, and the server learns nothing of them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'mivra-devices-'));
  // The spies let the lines through and keep their arguments. They are set before the world opens,
  // so that what this process logs meanwhile is searched as well.
  const said = (['log', 'warn', 'error'] as const).map((level) => vi.spyOn(console, level));
  const world = await openWorld({ file: join(folder, 'server.db') });
  try {
    const me = world.server.people.find(({ alias }) => alias === 'Mara')?.id ?? '';
    const phone = await world.enter('Mara');
    await inDatabase(phone.page, fill, { me, first: 0, count: MESSAGES });
    await inDatabase(phone.page, befriend, { me, last: `m${String(MESSAGES - 1).padStart(6, '0')}` });
    await inDatabase(phone.page, addPhotos, PHOTOS);

    // Has to be held before the second device enters. Otherwise its rows could be there before
    // anybody sees "Loading devices...".
    const letRowsThrough = world.server.controls.holdSyncStreams();
    const { page, problems } = await world.enter('Mara');
    await openDevices(page);
    // Somebody looks for their history before the device knows of any other.
    await page.getByText('Loading devices...').waitFor();
    letRowsThrough();
    await page.getByRole('button', { name: /Online/ }).click();
    await page.getByRole('button', { name: 'Start Sync' }).click();
    // Both show the same number, in two lines.
    const line = await page
      .getByText(/^(\d{5} ){2}\d{5}$/)
      .first()
      .innerText();
    await phone.page.getByRole('alertdialog', { name: 'Send all your messages?' }).getByText(line).waitFor();
    await phone.page.getByRole('button', { name: 'Send', exact: true }).click();
    // A missing value counts as 0, since Number(null) is 0. The poll below goes on until the bar
    // is past 20, so that the sockets drop in the middle of the transfer.
    const reached = async () => Number(await page.getByRole('progressbar').getAttribute('aria-valuenow'));
    await expect.poll(reached, { timeout: 30_000 }).toBeGreaterThan(20);
    world.server.controls.dropSockets();
    await page.getByText(`${MESSAGES} messages synced`).waitFor({ timeout: 90_000 });
    // Compared outside of expect, so that a failure prints the short label and not two texts with
    // thousands of rows.
    expect((await contentsOf(page)) === (await contentsOf(phone.page)), 'both hold the same').toBe(true);
    expect([...phone.problems, ...problems]).toEqual([]);
  } finally {
    await world.close();
  }
  // Read after the world is closed, and from the whole folder, so that whatever lies beside
  // server.db is searched too. Directories are left out because readFileSync would throw on them.
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const files = entries.map(({ parentPath, name }) => readFileSync(join(parentPath, name)));
  rmSync(folder, { recursive: true });
  const lines = said.flatMap((spy) => spy.mock.calls).join('\n');
  // Shows that the search can find something: this address must be readable in the files. Without
  // it the search for the secrets would also pass on an empty folder.
  expect(files.some((file) => file.includes('jonas@mivra.example'))).toBe(true);
  for (const secret of SECRETS) expect([lines, ...files].filter((text) => text.includes(secret))).toEqual([]);
}, 180_000);

test('a device that stores slowly, and whose page is loaded again midway, never speaks of a lost connection and counts all in the end', async () => {
  const count = 3500;
  const world = await openWorld();
  try {
    const me = world.server.people.find(({ alias }) => alias === 'Mara')?.id ?? '';
    const phone = await world.enter('Mara');
    await inDatabase(phone.page, fill, { me, first: 0, count });
    await inDatabase(phone.page, befriend, { me, last: `m${String(count - 1).padStart(6, '0')}` });

    const { page } = await world.person();
    const wishes: string[] = [];
    // Listens before anybody signs in, so that no early socket is missed. Frames that match
    // neither phrase give null, hence the empty array.
    page.on('websocket', (line) =>
      line.on('framesent', ({ payload }) => {
        const [wish] = /request_complete_sync|Waiting for the other device to store/.exec(String(payload)) ?? [];
        if (wish) wishes.push(wish);
      }),
    );
    await world.signIn(page, 'Mara');
    await openDevices(page);
    await page.evaluate(() => {
      const { subtle } = crypto;
      // Bound to its object, because the browser refuses to run decrypt when it is called without
      // it.
      const decrypt = subtle.decrypt.bind(subtle);
      const { dataset } = document.documentElement;
      dataset.opens = 'slowly';
      subtle.decrypt = async (...sealed) => {
        // The flag is read at each call, so removing the attribute from outside speeds up all
        // later calls at once.
        if (dataset.opens) await new Promise((done) => setTimeout(done, 50));
        return decrypt(...sealed);
      };
    });
    let isLost = false;
    const lost = page.getByText('Connecting again').waitFor({ timeout: 0 });
    // The wait has no time limit and usually ends by rejection when the page closes. The empty
    // handler keeps that from being reported as an unhandled error.
    lost.then(
      () => (isLost = true),
      () => {},
    );
    await page.getByRole('button', { name: /Online/ }).click();
    await page.getByRole('button', { name: 'Start Sync' }).click();
    await phone.page.getByRole('button', { name: 'Send', exact: true }).click();
    // It asks, has the other one wait until all that came is stored, and asks for the rest.
    await expect.poll(() => wishes.length, { timeout: 30_000 }).toBe(2);
    await page.evaluate(() => delete document.documentElement.dataset.opens);
    // Polled every 10 ms, so that the reload follows soon after the third wish, while the rest is
    // still to come.
    await expect.poll(() => wishes.length, { timeout: 30_000, interval: 10 }).toBe(3);
    // The reload also drops the replaced decrypt. Nobody presses anything afterwards, so the
    // transfer has to go on by itself and still count what was stored before.
    await page.reload();
    await page.getByText(`${count} messages synced`).waitFor({ timeout: 60_000 });
    expect(isLost).toBe(false);
  } finally {
    await world.close();
  }
}, 120_000);

test('what is corrected, deleted, pinned and read on one device is so on the other, also when that was away', async () => {
  const world = await openWorld();
  try {
    const [laptop, phone, jonas] = await Promise.all(['Mara', 'Mara', 'Jonas'].map((name) => world.enter(name)));
    if (!laptop || !phone || !jonas) throw new Error('somebody is missing');
    const message = (page: Page, words: RegExp) => page.getByRole('article', { name: words }).last();
    // The name has to be exact, as "Pin" would otherwise also match "Unpin".
    const choose = async (words: RegExp, name: string) => {
      await message(laptop.page, words).click({ button: 'right' });
      await laptop.page.getByRole('menuitem', { name, exact: true }).click();
    };
    await open(laptop.page, 'Jonas');
    await open(jonas.page, 'Mara');
    await write(laptop.page, 'The train leaves at sevn', 'Forget this');
    await message(jonas.page, /Forget this/).waitFor();
    await phone.page.getByRole('button', { name: /Jonas.*Forget this/ }).waitFor();

    // Leaving the app makes the phone miss all that follows. It had both messages before, so it
    // has old text to correct and a message to remove.
    await phone.page.goto('about:blank');
    await choose(/leaves at sevn/, 'Edit');
    await laptop.page.getByPlaceholder('Message Jonas').fill('The train leaves at seven');
    await laptop.page.keyboard.press('Enter');
    await message(laptop.page, /leaves at seven.*edited/).waitFor();
    await choose(/leaves at seven/, 'Pin');
    await choose(/Forget this/, 'Delete');
    await laptop.page.getByRole('button', { name: 'Delete for me' }).click();
    await write(jonas.page, 'See you there');
    await message(jonas.page, /leaves at seven/).waitFor();
    // The chat is open on the laptop, so the answer is read there. That is why the phone must show
    // nothing unread later.
    await message(laptop.page, /See you there/).waitFor();

    await phone.page.goto(world.address);
    const chat = phone.page.getByRole('button', { name: /Jonas.*See you there/ });
    await chat.waitFor();
    await expect.poll(() => chat.getByLabel(/unread/).count()).toBe(0);
    await chat.click();
    await message(phone.page, /leaves at seven.*edited/).waitFor();
    await expect.poll(() => phone.page.getByRole('article', { name: /Forget this/ }).count()).toBe(0);
    await message(phone.page, /leaves at seven/).click({ button: 'right' });
    await phone.page.getByRole('menuitem', { name: 'Unpin' }).waitFor();

    // By the tablet's own clock "For 1 Hour" is over at once. It holds there too, and what the tablet writes ends nothing on the phone.
    await phone.page.keyboard.press('Escape');
    await phone.page.getByRole('button', { name: 'Back' }).last().click();
    const tablet = await world.person();
    await tablet.context.addInitScript(() => {
      const { now } = Date;
      // 3,700,000 ms are 61 minutes and 40 seconds, just more than the hour of the mute. An init
      // script only reaches documents that load later, hence the reload before signing in.
      Date.now = () => now() + 3_700_000;
    });
    await tablet.page.reload();
    await world.signIn(tablet.page, 'Mara');
    const row = ({ page }: Person) => page.getByRole('button', { name: /Jonas/ });
    const uncover = async (person: Person, key: string, action: string) => {
      await row(person).press(key);
      await person.page.getByRole('button', { name: action, exact: true }).click();
    };
    await uncover(phone, 'ArrowLeft', 'Mute');
    await phone.page.getByRole('radio', { name: 'For 1 Hour' }).click();
    await row(phone).getByLabel('Muted').waitFor();
    await uncover(phone, 'ArrowRight', 'Pin');
    await row(tablet).getByLabel('Pinned').waitFor();
    await uncover(tablet, 'ArrowRight', 'Unpin');
    // Once the pin is gone here, the tablet's change has reached the phone. Only then does it mean
    // something that "Muted" is still there.
    await row(phone).getByLabel('Pinned').waitFor({ state: 'detached' });
    for (const person of [tablet, phone]) expect(await row(person).getByLabel('Muted').count()).toBe(1);
    expect([...laptop.problems, ...phone.problems, ...tablet.problems]).toEqual([]);
  } finally {
    await world.close();
  }
}, 120_000);
