/*
 * Measures what three actions cost in a chat of 10,000 messages: lifting one message, drawing a
 * very long text, and clearing the chat. The chat is written into the page's database once and
 * shared by the three, so clear() has to come last. lift() compares React's properties before and
 * after, draw() puts messages into the store alone and takes them out again, and clear() sets up
 * its watchers in the page before it confirms.
 */
import type { Page } from 'playwright';
import { openWorld } from '../e2e/world';
import { inDatabase, inStore, type Store } from './inside-page';
import { befriend, fill } from './old-friends';

export const needsWebBuild = true;

const MESSAGES = 10_000;
const LONG = 100_000;
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** How many messages get new properties while one is lifted and put back. */
async function lift(page: Page) {
  const count = () =>
    page.evaluate(() => {
      // Kept on the page's global object, since each evaluate() runs the function afresh and its
      // own variables are gone afterwards.
      const held = globalThis as { seen?: Map<Element, unknown> };
      const articles = [...document.querySelectorAll('[role=feed] [role=article]')];
      const propsOf = (one: Element) => Object.entries(one).find(([key]) => key.startsWith('__reactProps'))?.[1];
      // The first call has nothing to compare with and gives 0. Later, an article that wasn't
      // there before counts as drawn.
      const drawn = articles.filter((one) => held.seen && held.seen.get(one) !== propsOf(one)).length;
      held.seen = new Map(articles.map((one) => [one, propsOf(one)]));
      return drawn;
    });
  await count();
  await page.getByRole('article', { name: `Text ${MESSAGES - 1}:` }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Copy' }).waitFor();
  await page.keyboard.press('Escape');
  return count();
}

/** From the store to the frame in which the text stands there. */
async function draw(store: Store, { id, text, me }: { id: string; text: string; me: string }) {
  // A message already in the window lends the fields that aren't set below.
  const [known] = store.getState().messages.years ?? [];
  const createdAt = new Date(Date.now()).toISOString();
  // The long text goes in twice, as the content and as the quote's preview.
  const quote = { replyToMessageId: 'gone', replyPreview: text, replySenderName: 'Old Friend', replyMedia: [] };
  const started = performance.now();
  store
    .getState()
    .setMessages('years', (window) => [{ ...known, ...quote, id, content: text, senderId: me, status: 'sent', createdAt }, ...window]);
  while (!document.getElementById(id)?.querySelector('[role=article]')) {
    if (performance.now() - started > 20_000) throw new Error(`${id} isn't drawn`);
    await new Promise(requestAnimationFrame);
  }
  // Callbacks run before their frame is painted; the next one tells that the frame with the text
  // is through.
  await new Promise(requestAnimationFrame);
  const taken = performance.now() - started;
  // Each run starts from the same window again.
  store.getState().setMessages('years', (window) => window.filter((message) => message.id !== id));
  await new Promise((done) => setTimeout(done, 300));
  return taken;
}

/** The longest time for which the page stands still while a chat is cleared, and the time until its list is empty. */
async function clear(page: Page) {
  await page.getByRole('button', { name: 'Chat options' }).click();
  await page.getByRole('menuitem', { name: 'Clear Chat' }).click();
  await page.evaluate(() => {
    const held = globalThis as { tasks?: number[]; emptied?: number };
    held.tasks = [];
    // Browsers report only tasks longer than 50 ms here, so without an entry the longest time
    // comes out as 0.
    new PerformanceObserver((list) => held.tasks?.push(...list.getEntries().map(({ duration }) => duration))).observe({ type: 'longtask' });
    const pressed = { at: 0 };
    // The capturing listener hears the click before the button's own handler does, so the
    // handler's work is in the time.
    document.addEventListener('click', () => Object.assign(pressed, { at: performance.now() }), { capture: true, once: true });
    const look = () => {
      if (pressed.at && !document.querySelector('[role=feed] [role=article]')) held.emptied = performance.now() - pressed.at;
      else requestAnimationFrame(look);
    };
    look();
  });
  await page.getByRole('button', { name: 'Clear', exact: true }).click();
  await page.getByRole('button', { name: /Old Friend/ }).waitFor();
  // Long tasks may still come after the list is empty; they count too.
  await page.waitForTimeout(8000);
  return page.evaluate(() => {
    // NaN is below no budget, so a list that never got empty fails.
    const { tasks = [], emptied = Number.NaN } = globalThis as { tasks?: number[]; emptied?: number };
    return { longest: Math.max(0, ...tasks), emptied };
  });
}

/** What people do with messages, in the exported web build. */
export async function measure() {
  const world = await openWorld();
  try {
    const me = world.server.people.find(({ alias }) => alias === 'Mara')?.id ?? '';
    const { page } = await world.enter('Mara');
    await inDatabase(page, fill, { me, first: 0, count: MESSAGES });
    await inDatabase(page, befriend, { me, last: `m${String(MESSAGES - 1).padStart(6, '0')}` });
    await page.getByText('Old Friend', { exact: true }).click();
    await page.getByRole('article', { name: `Text ${MESSAGES - 1}:` }).waitFor();
    await page.waitForTimeout(2000);

    const drawn = await lift(page);
    const timed = async (piece: string) => {
      // repeat() drops the fraction: a piece of seven characters goes in 14,285 times, which makes
      // 99,995.
      const text = piece.repeat(LONG / piece.length);
      const runs: number[] = [];
      for (let run = 0; run < 3; run++) runs.push(await inStore(page, draw, { id: `long ${piece} ${run}`, text, me }));
      return middle(runs);
    };
    const plain = await timed('word ');
    // The slowest of the three counts. With 80 ms for plain words it has to stay under 240.
    const hostile = Math.max(...[await timed('*a **b '), await timed('@[a](b) '), await timed('@[')]);
    const { longest, emptied } = await clear(page);
    return [
      { name: 'messages drawn by lifting one', value: drawn, unit: 'boxes', budget: '0', ok: drawn === 0 },
      {
        name: 'a text of 100 KB made to be slow, drawn with its quote',
        value: hostile,
        unit: 'ms',
        ratio: hostile / plain,
        budget: '< 3 × a plain one',
        ok: hostile < 3 * plain,
      },
      {
        name: 'a chat of 10,000 messages is cleared, until its list is empty',
        value: emptied,
        unit: 'ms',
        budget: '< 100 ms',
        ok: emptied < 100,
      },
      { name: '… and the longest time for which the page stands still', value: longest, unit: 'ms', budget: '50 ms', ok: longest <= 50 },
    ];
  } finally {
    await world.close();
  }
}
