/*
 * Tries the app against what browsers do by themselves: going back and on, reloading, several
 * tabs, missing features and code that fails to load. The tests share one world, and each opens
 * pages of its own in it. What a browser is to lack is taken away by scripts that run before the
 * page's own code, so they work only from the next load on. Most tests end by asking that the page
 * reported no problems.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test("the browser's buttons lead back and on, also after a reload, and a wrong address says so", async () => {
  const { page, problems } = await world.enter('Mara');
  // The search field stands for the list and the message field for the open chat; which of them is
  // there tells where the browser has led.
  const search = page.getByPlaceholder('Search');
  const field = page.getByPlaceholder('Message Amina');
  // The sign-in is behind her: a chat that is opened where it was is left as any other.
  await page.evaluate(() => history.back());
  await expect.poll(() => new URL(page.url()).pathname).toBe('/home');
  await page.getByRole('button', { name: 'Amina' }).click();
  await field.waitFor();
  await page.goBack();
  await field.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Amina' }).click();
  await field.waitFor();
  await page.reload();
  await field.waitFor();
  await page.goBack();
  await search.waitFor();
  await page.goForward();
  await field.waitFor();
  // The arrow leads to what a screen was reached from.
  await page.getByRole('button', { name: 'Chat options' }).click();
  await page.getByRole('menuitem', { name: 'Settings' }).click();
  await page.getByRole('tab', { name: 'Members' }).waitFor();
  await page.reload();
  await page.getByRole('tab', { name: 'Members' }).waitFor();
  // The chat's own Back can still be in the document, so the last one is meant. The click after
  // this one doesn't choose, and Playwright would refuse it if more than one were left.
  await page.getByRole('button', { name: 'Back' }).last().click();
  await field.waitFor();
  await page.getByRole('button', { name: 'Back' }).click();
  await search.waitFor();

  await page.getByRole('tab', { name: 'You' }).click();
  await page.reload();
  await page.getByRole('button', { name: 'Settings' }).waitFor();

  await page.goto(`${world.address}/conversations/nobody-knows-it`);
  await page.getByText('Conversation Not Found').waitFor();
  await page.getByRole('button', { name: 'Back to Conversations' }).click();
  await search.waitFor();
  expect(problems).toEqual([]);
});

test('who signs out in one tab has signed out in the others', async () => {
  const { page, context } = await world.enter('Jonas');
  // A second tab of the same context shares its storage, and so the sign-in.
  const other = await context.newPage();
  await other.goto(world.address);
  await other.getByRole('button', { name: 'Mara' }).click();
  await page.bringToFront();
  await page.getByRole('tab', { name: 'You' }).click();
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Logout' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Logout' }).click();
  for (const tab of [page, other]) await tab.getByRole('button', { name: 'Try the demo' }).waitFor();
});

test('who comes with a browser that is too old reads so, in place of a circle that turns', async () => {
  const page = await world.browser.newPage();
  await page.addInitScript('delete Array.prototype.toSorted');
  // Returns as soon as the page begins to arrive, without waiting for a load that the missing
  // function might prevent.
  await page.goto(world.address, { waitUntil: 'commit' });
  await page.getByText('This browser is too old for Mivra.').waitFor();
  await page.close();
});

test('a browser as old as will just do opens menus and messages by keyboard, and gives them their names', async () => {
  const { page, context, problems } = await world.enter('Jonas');
  // What came to Firefox after version 115, or to Safari after 16.4.
  await context.addInitScript(() => {
    for (const name of ['checkVisibility', 'ariaLabel', 'ariaCurrent', 'role']) Reflect.deleteProperty(Element.prototype, name);
    Reflect.deleteProperty(IDBFactory.prototype, 'databases');
    Reflect.deleteProperty(Intl, 'Segmenter');
  });
  await page.reload();
  await page.getByRole('button', { name: /Mara/ }).press('Enter');
  await page.getByRole('button', { name: 'Chat options' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Settings' }).waitFor();
  await page.keyboard.press('Escape');
  // One sign made of two code points, the hand and its colour, which has to be handled without
  // Segmenter.
  await page.getByPlaceholder('Message Mara').fill('👋🏽');
  await page.keyboard.press('Enter');
  await page.getByRole('article', { name: /👋🏽/ }).press('Enter');
  await page.getByRole('menuitem', { name: 'Reply' }).press('Enter');
  await page.getByRole('group', { name: 'Answer' }).waitFor();
  expect(problems).toEqual([]);
});

test('a screen whose code never came has a way back, and opens when it comes', async () => {
  const { page, context, problems } = await world.person();
  const code = /ArchivedConversationsScreen/;
  // Set before the sign-in, so the code of the archive can't have been loaded ahead of it.
  await context.route(code, (route) => route.abort());
  await world.signIn(page, 'Amina');
  await page.getByRole('button', { name: /Mara/ }).press('ArrowLeft');
  // Exact, as 'Archive' would otherwise match 'Archived' too.
  await page.getByRole('button', { name: 'Archive', exact: true }).click();
  const archive = page.getByRole('button', { name: 'Archived' });
  await archive.click();
  await page.getByRole('button', { name: 'Try again' }).waitFor();
  await page.getByRole('button', { name: 'Back' }).click();

  await context.unroute(code);
  await archive.click();
  await page.getByPlaceholder('Search archived...').waitFor();

  // At the next start the archive has its place from the beginning, and pushes nothing down.
  await page.getByRole('button', { name: 'Back' }).click();
  await page.waitForTimeout(1000);
  // Notes on every frame the height of the first div whose whole text is 'Sunday hike', rounded to
  // a pixel. The set keeps each height once: a row that is first at 200 and then pushed to 256
  // would give a size of 2, and one that never showed a size of 0.
  await page.addInitScript({
    content: `window.heights = new Set(); requestAnimationFrame(function look() {
      const name = [...document.querySelectorAll('div')].find(({ textContent }) => textContent === 'Sunday hike');
      if (name) heights.add(Math.round(name.getBoundingClientRect().top));
      requestAnimationFrame(look);
    });`,
  });
  await page.goto(world.address);
  await archive.waitFor();
  await page.waitForTimeout(1000);
  expect(await page.evaluate('heights.size')).toBe(1);
  expect(problems).toEqual([]);
});

test('also where a browser tells of a way back only afterwards, Back closes what lies above a chat, and then leaves it', async () => {
  const { page, context, problems } = await world.enter('Jonas');
  // With navigation undefined the app has to get along with the older history alone.
  await context.addInitScript(() => Object.defineProperty(window, 'navigation', { value: undefined }));
  await page.reload();
  await page.getByRole('button', { name: /Mara/ }).click();
  await page.getByRole('button', { name: 'Chat options' }).click();
  const option = page.getByRole('menuitem', { name: 'Settings' });
  await option.waitFor();
  const chat = page.url();
  // Calls the browser's own back even if the page has put another in its place on the history
  // object.
  await page.evaluate(() => history.constructor.prototype.back.call(history));
  await option.waitFor({ state: 'detached' });
  // The first step back takes only the menu, and the address is still the chat's; the second one
  // leaves it.
  await expect.poll(() => page.url()).toBe(chat);
  await page.getByPlaceholder('Message Mara').waitFor();
  await page.evaluate(() => history.constructor.prototype.back.call(history));
  await page.getByRole('tab', { name: 'Chats' }).waitFor();
  await page.getByPlaceholder('Message Mara').waitFor({ state: 'detached' });
  expect(problems).toEqual([]);
});
