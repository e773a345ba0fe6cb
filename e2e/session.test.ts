/*
 * Takes signed-in people through lost, damaged and ended sessions and checks that their chats
 * survive or go as they should. One world with its server serves all the tests, while each test
 * opens its own browser contexts, which are closed after it. What a test writes therefore stays on
 * the server for the next ones, so each looks for its own words. The small helpers act on a page
 * through what a person sees: button names, placeholders and messages.
 */
import type { Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
// Also after a failure: a device that stayed online would answer the next flow's messages.
afterEach(async () => {
  for (const context of world.browser.contexts()) await context.close();
});
// The world is still undefined if opening it failed, and then there is nothing to close.
afterAll(() => world?.close());

const open = (page: Page, name: string) => page.getByRole('button', { name }).click();
const write = async (page: Page, text: string) => {
  // The placeholder ends with the name of the other person, so the pattern fits whichever
  // conversation is open.
  await page.getByPlaceholder(/^Message /).fill(text);
  await page.getByRole('button', { name: 'Send', exact: true }).click();
};
const shows = (page: Page, name: string | RegExp) => page.getByRole('article', { name }).waitFor();
/** The message has left, however far it has come since. */
const showsSent = (page: Page, text: string) => shows(page, new RegExp(`${text}.*(sent|delivered|read)`));
const signInForm = (page: Page) => page.getByRole('button', { name: 'Sign in' });

test('with a clock an hour fast people chat, and tokens are renewed no more often than they have to', async () => {
  const { page, context } = await world.person();
  // The clock is set before the reload, so that the app starts with the wrong time instead of
  // meeting it halfway.
  await context.clock.install({ time: Date.now() + 3_600_000 });
  let refreshes = 0;
  page.on('request', (request) => {
    if (request.url().endsWith('/auth/refresh')) refreshes++;
  });
  await page.reload();
  await world.signIn(page, 'Mara');
  await open(page, 'Jonas');
  await write(page, 'It is late');
  await showsSent(page, 'It is late');
  await page.reload();
  await shows(page, 'It is late');
  // Renewals that repeat would come after the message is shown; this second gives them time to be
  // counted.
  await page.waitForTimeout(1000);
  expect(refreshes).toBeLessThanOrEqual(1);
});

test('an ended session is told once, and the sign-in form stays as it is', async () => {
  const { page } = await world.enter('Amina');
  // Before the session ends, since the dialog may come by itself and covers the list.
  await open(page, 'New message');
  // From here every call to the server's interface is refused, with JSON on public paths and plain
  // text on the others. The allow-origin header lets a page from another origin read the status;
  // without it the browser would report a network error instead of a 401.
  await page.route(/\/api\//, (route) => {
    const body = route.request().url().includes('/public/') ? '{"error":"Your session has ended."}' : 'Invalid token';
    return route.fulfill({ status: 401, body, headers: { 'access-control-allow-origin': '*' } });
  });
  await page
    .getByPlaceholder(/Search/)
    .last()
    .fill('Jonas');
  await page.getByRole('button', { name: 'Login' }).click();
  const password = page.getByLabel('Password', { exact: true });
  // Keyboard input goes to whatever has the focus, so typing waits until the password field has
  // it.
  await password.and(page.locator(':focus')).waitFor();
  await page.keyboard.type('something typed');
  // Long enough for further refused calls to bring up a second dialog or to reset the form. Both
  // are compared at once below: no dialog, and the text untouched.
  await page.waitForTimeout(6000);
  expect([await page.getByRole('alertdialog').count(), await password.inputValue()]).toEqual([0, 'something typed']);
  // The next start asks once more: who has no password has no other way back.
  await page.unrouteAll();
  // The routes are gone before the reload, so the app starts against the real server again.
  await page.reload();
  await page.getByRole('tab', { name: 'Chats' }).waitFor();
});

test('whose session ended while the app was closed finds the way back, and nobody removes their chats without a question', async () => {
  const { page, context, problems } = await world.enter('Mara');
  const mara = world.server.people.find(({ alias }) => alias === 'Mara');
  await open(page, 'Jonas');
  await write(page, 'The spare key is with Amina');
  await showsSent(page, 'spare key');
  /** The server has given the same device another session, and an hour has passed. */
  let hours = 0;
  // The login goes out from the test and not from the page, with the device id that the page
  // keeps, so the app learns nothing of the new session. The clock is counted from the real time:
  // the first call puts the page one hour ahead, the second two. Opening the address then starts
  // the app anew.
  const endSession = async () => {
    const deviceId = await page.evaluate(() => localStorage.getItem('mivra-device-id'));
    const body = JSON.stringify({ email: mara?.email, password: mara?.password, deviceId });
    const headers = { 'content-type': 'application/json' };
    expect((await fetch(`${world.server.url}/api/public/auth/login`, { method: 'POST', headers, body })).status).toBe(200);
    await context.clock.setSystemTime(Date.now() + ++hours * 3_600_000);
    await page.goto(world.address);
    await page.getByText('Your session has ended. Log in again').waitFor();
  };
  // Starts at the sign-in form, which the ended session leaves open, and goes back to the first
  // screen. The question about the chats must appear before either answer can be given.
  const tryDemo = async (answer: string) => {
    await page.getByRole('button', { name: 'Back' }).click();
    await page.getByRole('button', { name: 'Try the demo' }).click();
    await page.getByText(/^Mara .+’s chats are still on this device$/).waitFor();
    await page.getByRole('button', { name: answer }).click();
  };

  // The first round declines the deletion. The email must then still be filled in, and the old
  // message must be there after signing in.
  await endSession();
  await tryDemo('Cancel');
  await signInForm(page).click();
  expect(await page.getByLabel('Email').inputValue()).toBe(mara?.email);
  await page.getByLabel('Password', { exact: true }).fill(mara?.password ?? '');
  await page.getByRole('button', { name: 'Log in' }).click();
  await open(page, 'Jonas');
  await shows(page, /spare key/);

  await endSession();
  await tryDemo('Delete and go on');
  await page.getByRole('tab', { name: 'Chats' }).waitFor();
  // Gives anything left over from before the deletion time to turn up in the list.
  await page.waitForTimeout(1000);
  expect(await page.getByText('spare key').count()).toBe(0);
  expect(problems).toEqual([]);
}, 120_000);

test('a browser that lost the mark of its installation keeps the person and their keys', async () => {
  const { page } = await world.enter('Amina');
  await open(page, 'Mara');
  await write(page, 'Before');
  await showsSent(page, 'Before');
  await page.evaluate(async () => {
    const root = await navigator.storage.getDirectory();
    // Empties only the origin's private file system. Local storage and IndexedDB stay, and from
    // these the app has to recognise the person.
    for await (const name of root.keys()) await root.removeEntry(name, { recursive: true });
  });
  await page.reload();
  await shows(page, 'Before');
  expect(await signInForm(page).count()).toBe(0);
});

test('a damaged database is filled again', async () => {
  const { page } = await world.enter('Mara');
  await page.getByRole('button', { name: 'Amina' }).waitFor();
  // What is still being written would mend some of it.
  await page.waitForTimeout(2000);
  await page.evaluate(async () => {
    const done = <Result>(request: IDBRequest<Result>) =>
      new Promise<Result>((resolve) => {
        request.onsuccess = () => resolve(request.result);
      });
    const database = await done(indexedDB.open('powersync-prod.db'));
    const blocks = database.transaction('blocks', 'readwrite').objectStore('blocks');
    // Every block keeps its length and gets the same byte throughout, so the records are all there
    // but their content is no database. The transaction stays open across the awaits because each
    // new request is made as soon as the last one succeeds.
    for (const block of await done(blocks.getAll())) await done(blocks.put({ ...block, data: block.data.map(() => 65) }));
    database.close();
  });
  // Until the damage is noticed the last list stands there.
  const noticed = page.waitForEvent('console', { predicate: (message) => /malformed|not a database/.test(message.text()) });
  // The wait for the console line is set up before the reload, since the line may come while the
  // page is still loading.
  await page.reload();
  await noticed;
  await open(page, 'Amina');
  await write(page, 'All there');
  await showsSent(page, 'All there');
});

test('signing out tells what is still to be sent, and sends it when there is a connection', async () => {
  const [{ page, context }, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
  await open(page, 'Jonas');
  // A second page of the same context shares its storage, so a message written offline in one can
  // show up in the other.
  const window = await context.newPage();
  await window.goto(page.url());
  await window.getByPlaceholder('Message Jonas').waitFor();
  await context.setOffline(true);
  await write(page, 'Last words 🍋');
  await shows(window, 'Last words');
  await page.getByRole('button', { name: 'Back' }).last().click();
  await page.getByRole('tab', { name: 'You' }).click();
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Logout' }).click();
  await page.getByText("1 message can't be sent without a connection.").waitFor();
  // The connection returns while the dialog is still open. The logout confirmed after that has to
  // send the message first, which Jonas' page proves at the end.
  await context.setOffline(false);
  await page.getByRole('alertdialog').getByRole('button', { name: 'Logout' }).click();
  for (const each of [page, window]) await signInForm(each).waitFor();
  // Clearing may go on after the form is shown, hence the poll. Neither the text nor the name may
  // remain in what both windows share.
  await expect.poll(() => window.evaluate(() => JSON.stringify(localStorage))).not.toMatch(/Last words|🍋|Mara/);
  await open(jonas.page, 'Mara');
  await shows(jonas.page, 'Last words');
}, 120_000);
