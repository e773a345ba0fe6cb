import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorld, type Person } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

const MINUTE = 60_000;
const DAY = 1440 * MINUTE;

/** Somebody whose clock is wrong, on a line on which everything takes 300 ms. */
async function enter(alias: string, clockAhead: number): Promise<Person> {
  const person = await world.enter(alias);
  await person.context.addInitScript((ahead) => {
    const { now } = Date;
    Date.now = () => now() + ahead;
    globalThis.Date = new Proxy(Date, {
      construct: (Real, given) => (given.length ? Reflect.construct(Real, given) : new Real(Date.now())),
    });
  }, clockAhead);
  await person.context.routeWebSocket(/\/socket\/websocket/, (page) => {
    const server = page.connectToServer();
    page.onMessage((message) => void setTimeout(() => server.send(message), 300));
    server.onMessage((message) => void setTimeout(() => page.send(message), 300));
  });
  await person.page.reload();
  await person.page.getByRole('tab', { name: 'Chats' }).waitFor();
  return person;
}

const open = (page: Page, name: string) => page.getByRole('button', { name: new RegExp(name) }).click();
const back = (page: Page) => page.getByRole('button', { name: 'Back' }).last().click();
async function write(page: Page, ...texts: string[]) {
  for (const text of texts) {
    await page.getByPlaceholder(/^Message /).fill(text);
    await page.getByPlaceholder(/^Message /).press('Enter');
  }
}
const numbered = (word: string, from: number, to: number) => Array.from({ length: to - from + 1 }, (_, n) => `${word} ${from + n}`);
/** What stands in the conversation, from top to bottom. */
const read = (page: Page) =>
  page
    .getByText(/^((Question|Answer|Quick) \d+|Unread Messages)$/)
    .filter({ visible: true })
    .evaluateAll((texts) =>
      texts
        .map((text) => ({ top: text.getBoundingClientRect().top, words: text.textContent ?? '' }))
        .sort((a, b) => a.top - b.top)
        .map(({ words }) => words),
    );
const markOf = (page: Page, text: string) =>
  page
    .getByRole('article', { name: new RegExp(`${text}\\b`) })
    .last()
    .getAttribute('aria-label');

test('badges, marks and order are right on both sides, with clocks two days apart and a slow line', async () => {
  const [mara, jonas] = await Promise.all([enter('Mara', 5 * MINUTE), enter('Jonas', -2 * DAY)]);
  await open(mara.page, 'Jonas');
  await write(mara.page, 'Question 1', 'Question 2');
  await jonas.page.getByLabel('2 unread').waitFor();
  await expect.poll(() => markOf(mara.page, 'Question 2')).toMatch(/delivered/i);

  await open(jonas.page, 'Mara');
  await expect.poll(() => read(jonas.page)).toEqual(['Unread Messages', 'Question 1', 'Question 2']);
  await expect.poll(() => markOf(mara.page, 'Question 2')).toMatch(/read/i);
  await write(jonas.page, 'Answer 3');
  const talk = ['Question 1', 'Question 2', 'Answer 3'];
  for (const { page } of [mara, jonas]) await expect.poll(() => read(page)).toEqual(talk);

  // He leaves while the next one is under way: it is new to him, and she sees that.
  await Promise.all([write(mara.page, 'Question 4'), back(jonas.page)]);
  await jonas.page.getByRole('button', { name: /Mara.*Question 4/ }).waitFor();
  await jonas.page.getByLabel('1 unread').waitFor();
  await jonas.page.waitForTimeout(1500);
  expect(await jonas.page.getByLabel('1 unread').count()).toBe(1);
  expect(await markOf(mara.page, 'Question 4')).toMatch(/delivered/i);

  // What the notification service says hides nothing, and nonsense interrupts nothing.
  const headers = { 'access-control-allow-origin': '*' };
  const json = { data: { GetUnreadChatNotifications: null, GetUnreadChatNotificationsByConversations: [null] } };
  await jonas.context.route('**/graphql', (route) => route.fulfill({ headers, json }));

  // In a tunnel, more of them than are held at first.
  await write(mara.page, ...numbered('Question', 5, 26));
  await jonas.page.getByLabel('23 unread').waitFor();
  await jonas.context.setOffline(true);
  await open(jonas.page, 'Mara');
  await jonas.page.getByText('Question 26', { exact: true }).filter({ visible: true }).last().waitFor();
  const feed = jonas.page.getByRole('feed').last();
  await expect
    .poll(async () => {
      await feed.hover();
      await jonas.page.mouse.wheel(0, -300);
      return (await read(jonas.page)).join();
    })
    .toContain('Answer 3,Unread Messages,Question 4');
  await back(jonas.page);
  await jonas.context.setOffline(false);
  await expect.poll(() => markOf(mara.page, 'Question 26')).toMatch(/read/i);
  expect(await jonas.page.getByLabel(/\d unread/).count()).toBe(0);
  expect([...mara.problems, ...jonas.problems]).toEqual([]);
}, 120_000);

test('after many quick messages and a reload none is missing on the way up, and a new device says where they are', async () => {
  const amina = await world.enter('Amina');
  await open(amina.page, 'Mara');
  const texts = numbered('Quick', 1, 70);
  await write(amina.page, ...texts);
  await amina.page.reload();
  // What leaves only now would reach the new device below.
  await amina.page.getByRole('article', { name: /Quick 70.*(sent|delivered|read)/ }).waitFor();
  const seen = new Set<string>();
  const feed = amina.page.getByRole('feed').last();
  await expect
    .poll(
      async () => {
        for (const text of (await read(amina.page)).reverse()) seen.add(text);
        await feed.hover();
        await amina.page.mouse.wheel(0, 200);
        await amina.page.waitForTimeout(100);
        await amina.page.mouse.wheel(0, -600);
        return seen.has('Quick 1');
      },
      { timeout: 60_000, interval: 50 },
    )
    .toBe(true);
  expect([...seen].reverse()).toEqual(texts);

  // On a new device only the notice of this stands there, and the way to the messages above it.
  await amina.page.getByRole('article', { name: /Quick 1,/ }).click({ button: 'right' });
  await amina.page.getByRole('menuitem', { name: 'Pin' }).click();
  const other = await world.enter('Amina');
  await open(other.page, 'Mara');
  await other.page.getByText('You pinned a message').waitFor();
  await other.page.getByText('Older messages are on your other device.').waitFor();
}, 120_000);
