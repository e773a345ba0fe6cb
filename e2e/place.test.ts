import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { open, write } from './talk';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

const PHONE = { width: 390, height: 780 };
const DESK = { width: 1280, height: 800 };

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).filter({ visible: true }).last().click();
const article = (page: Page, text: string) => page.getByRole('article', { name: text }).filter({ visible: true });
async function details(page: Page, tab: string) {
  await press(page, 'Chat options');
  await page.getByRole('menuitem', { name: 'Settings' }).click();
  await page.getByRole('tab', { name: tab }).click();
}

/** The lines that can be read from top to bottom, each with its place on the screen. */
const inView = (page: Page) =>
  page
    .getByRole('feed')
    .filter({ visible: true })
    .evaluate((feed) => {
      const { top, bottom } = feed.getBoundingClientRect();
      return [...feed.querySelectorAll('[role=article]')]
        .map((row) => ({ top: Math.round(row.getBoundingClientRect().top), end: row.getBoundingClientRect().bottom, row }))
        .filter((one) => one.top >= top && one.end <= bottom + 1)
        .sort((a, b) => a.top - b.top)
        .map(({ top, row }) => `${/Line \d+/.exec(row.getAttribute('aria-label') ?? '')?.[0]} at ${top}`);
    });
const linesInView = async (page: Page) => (await inView(page)).map((line) => line.replace(/ at .*/, ''));
const isSeen = (page: Page, line: string) => expect.poll(() => linesInView(page)).toContain(line);

async function atRest(page: Page) {
  let last = '';
  for (let now = String(await inView(page)); now !== last; now = String(await inView(page))) {
    last = now;
    await page.waitForTimeout(200);
  }
  return inView(page);
}

test('a conversation keeps its place under other screens and in other windows, and leads to what is asked for', async () => {
  const { page, problems } = await world.enter('Mara', { viewport: PHONE });
  await open(page, 'Jonas');
  const long = 'which goes on and on until it needs a second line, and on a phone a third one as well';
  await write(page, ...Array.from({ length: 60 }, (_, at) => `Line ${at + 10}${at % 3 ? '' : ` ${long}`}`));
  for (const size of [DESK, PHONE, { width: 780, height: 390 }, PHONE]) {
    await page.setViewportSize(size);
    await isSeen(page, 'Line 69');
  }

  // Further up: by the wheel, then under the details and a larger window.
  await page.getByRole('feed').hover();
  await page.mouse.wheel(0, -1500);
  const before = await atRest(page);
  expect(before).not.toContain('Line 69');
  await details(page, 'Pins');
  await page.getByText('No pinned messages').waitFor();
  await press(page, 'Back');
  await expect.poll(() => inView(page)).toEqual(before);
  await page.setViewportSize(DESK);
  await isSeen(page, before[0]?.replace(/ at .*/, '') ?? '');
  await page.setViewportSize(PHONE);
  await expect.poll(() => inView(page)).toEqual(before);

  // A pin leads to its message, by mouse and by keyboard.
  const pinned = (await linesInView(page))[1] ?? '';
  await article(page, pinned).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Pin' }).click();
  for (const go of [(link: ReturnType<Page['getByRole']>) => link.click(), (link: ReturnType<Page['getByRole']>) => link.press('Enter')]) {
    await press(page, 'Newest messages');
    await isSeen(page, 'Line 69');
    await details(page, 'Pins');
    await go(page.getByRole('link').filter({ has: page.getByRole('article', { name: pinned }) }));
    await isSeen(page, pinned);
    await atRest(page);
    await isSeen(page, pinned);
  }
  await press(page, 'Back');

  // So does a hit of the search, among the newest messages and far above them.
  for (const line of ['Line 52', 'Line 20']) {
    await page.getByPlaceholder('Search').filter({ visible: true }).fill(line);
    await page.getByText(line).filter({ visible: true }).last().click();
    await isSeen(page, line);
    await atRest(page);
    await isSeen(page, line);
    await press(page, 'Back');
  }
  expect(problems).toEqual([]);
}, 120_000);

test('a message is read when it was in view, and not while its reader is further up or elsewhere', async () => {
  const [mara, jonas] = await Promise.all([world.enter('Mara', { viewport: DESK }), world.enter('Jonas', { viewport: PHONE })]);
  await open(mara.page, 'Jonas');
  const mark = (text: string) => expect.poll(() => article(mara.page, text).last().getAttribute('aria-label'));
  await write(mara.page, 'Look at this');
  await open(jonas.page, 'Mara');
  await mark('Look at this').toMatch(/read/);

  await jonas.page.getByRole('feed').hover();
  await jonas.page.mouse.wheel(0, -1200);
  await atRest(jonas.page);
  await write(mara.page, 'While you are further up');
  await jonas.page.getByRole('button', { name: 'Newest messages, 1 unread' }).waitFor();
  await mark('While you are further up').toMatch(/delivered/);
  await press(jonas.page, 'Newest messages');
  await mark('While you are further up').toMatch(/read/);

  await details(jonas.page, 'Media');
  await write(mara.page, 'While you are elsewhere');
  await mark('While you are elsewhere').toMatch(/delivered/);
  await press(jonas.page, 'Back');
  await mark('While you are elsewhere').toMatch(/read/);

  // Who leaves without a look still has it before them.
  await jonas.page.getByRole('feed').hover();
  await jonas.page.mouse.wheel(0, -1200);
  await atRest(jonas.page);
  await write(mara.page, 'Before you go');
  await jonas.page.getByRole('button', { name: 'Newest messages, 1 unread' }).waitFor();
  await press(jonas.page, 'Back');
  await jonas.page.getByRole('button', { name: /Mara.*1 unread/ }).waitFor();
  await mark('Before you go').toMatch(/delivered/);
  expect([...mara.problems, ...jonas.problems]).toEqual([]);
}, 120_000);
