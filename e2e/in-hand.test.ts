import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { pull } from './pull';
import { open } from './talk';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

const PHONE = { width: 390, height: 780 };
/** what a phone's keyboard leaves */
const TYPING = { width: 390, height: 360 };
const field = (page: Page) => page.getByPlaceholder(/^Message /).filter({ visible: true });
const message = (page: Page, text: string | RegExp) => page.getByRole('article', { name: text }).filter({ visible: true }).last();
const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).filter({ visible: true }).last().click();
async function send(page: Page, ...texts: string[]) {
  for (const text of texts) {
    await field(page).fill(text);
    await press(page, /^Send$/);
  }
}
async function choose(page: Page, text: string | RegExp, option: string) {
  await message(page, text).press('Enter');
  await page.getByRole('menuitem', { name: option }).press('Enter');
}
const inWindow = (page: Page, name: string) =>
  expect.poll(async () => {
    const box = await page.getByRole('button', { name, exact: true }).filter({ visible: true }).last().boundingBox();
    return box && box.y + box.height <= (page.viewportSize()?.height ?? 0);
  });

test('on a phone whoever answers and corrects sees what they write, and nothing that was begun is lost', async () => {
  const { page, problems } = await world.enter('Mara', { viewport: PHONE, hasTouch: true, isMobile: true });
  let loads = 0;
  page.on('load', () => loads++);
  await page.waitForTimeout(1000);
  for (const down of [340, 500, 500]) {
    await pull(page.getByRole('heading', { name: 'Messages' }), { down, speed: 900 });
    await page.waitForTimeout(500);
  }
  expect(loads, 'pulled down').toBe(0);

  await open(page, 'Jonas');
  const list = ['For Sunday:', ...'bread cheese apples map water knife rope tent stove lamp'.split(' ')].join('\n- ');
  await send(page, list, ...Array.from({ length: 12 }, (_, at) => `Thought ${at + 10}`));
  // The one that is answered stays above the keyboard, further up too.
  await pull(message(page, /Thought 14/), { down: 250 });
  await page.waitForTimeout(1000);
  const lowest = page.getByRole('article', { name: /Thought 1[4-9]/ });
  const answered = await lowest.evaluateAll((all) => {
    const bottom = all[0]?.closest('[role=feed]')?.getBoundingClientRect().bottom ?? 0;
    const seen = all.filter((one) => one.getBoundingClientRect().bottom <= bottom);
    seen.sort((a, b) => b.getBoundingClientRect().top - a.getBoundingClientRect().top);
    return /Thought \d+/.exec(seen[0]?.getAttribute('aria-label') ?? '')?.[0] ?? '';
  });
  await choose(page, answered, 'Reply');
  await page.setViewportSize(TYPING);
  await expect
    .poll(() =>
      message(page, answered).evaluate((one) => {
        const feed = one.closest('[role=feed]')?.getBoundingClientRect();
        const { top, bottom } = one.getBoundingClientRect();
        return feed && top >= feed.top - 1 && bottom <= feed.bottom + 1;
      }),
    )
    .toBe(true);
  // Emojis make way for the keyboard, also where the field has kept the focus.
  await page.setViewportSize(PHONE);
  await field(page).tap();
  await press(page, 'Emojis and GIFs');
  const emojis = page.getByRole('group', { name: 'Emojis and GIFs' });
  await emojis.waitFor();
  await field(page).tap();
  await emojis.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Answer: cancel' }).tap();

  for (const [option, button] of [
    ['Reply', 'Send'],
    ['Edit', 'Save'],
  ] as const) {
    await page.setViewportSize(PHONE);
    await page.getByRole('feed').evaluate((feed) => feed.scrollTo(0, 0));
    await choose(page, /For Sunday/, option);
    await field(page).fill(list);
    await page.setViewportSize(TYPING);
    await inWindow(page, button).toBe(true);
    await page.getByRole('button', { name: /: cancel$/ }).press('Enter');
  }
  expect(problems).toEqual([]);
});

test('in a wide window what is chosen takes the place of what was open, and the others have their badges', async () => {
  const [mara, jonas] = await Promise.all([world.enter('Mara', { viewport: { width: 1100, height: 780 } }), world.enter('Jonas')]);
  const { page, problems } = mara;
  for (const name of ['Jonas', 'Amina', 'Sunday hike']) {
    await open(page, name);
    await page.getByPlaceholder(`Message ${name}`).waitFor();
  }
  await open(jonas.page, 'Mara');
  await send(jonas.page, 'Are you there?');
  await page.getByRole('button', { name: /Jonas.*1 unread/ }).waitFor();
  await press(page, 'Back');
  await page.getByText('Choose one or begin a new one').waitFor();
  expect(problems).toEqual([]);
});
