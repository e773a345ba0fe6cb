/*
 * Measures a conversation of 100,000 messages in a real browser: how soon it opens offline, how
 * much React draws again when a message comes in or somebody types, and how fast a search moves to
 * its next hit. `measure` first fills the page's database, then loads the app anew for each
 * opening. The last opened conversation stays open, and `holdMany` gives it 500 messages before
 * the drawing is counted. Functions handed to `inStore` work on the app's store and on the
 * document together, and take what else they need as an argument.
 */
import type { Page } from 'playwright';
import { openWorld } from '../e2e/world';
import { inDatabase, inStore, type Store } from './inside-page';
import { befriend, fill } from './old-friends';

type Figure = { name: string; value: number; unit: string; ratio?: number; budget: string; ok: boolean };

export const needsWebBuild = true;

const MESSAGES = 100_000;
const WINDOW = 500;
const RUNS = 7;
/**
 * Takes the fourth of seven sorted values, so one or two slow runs don't move the figure. The
 * given array is sorted in place.
 */
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** From the tap on the conversation to the frame in which its first page stands. */
async function openConversation(page: Page, newest: string) {
  // Started but not awaited, because its listener must be in the page before the click below
  // comes.
  const shown = page.evaluate<number, string>(
    (text) =>
      new Promise((done, failed) => {
        let tapped = 0;
        const look = () => {
          // While the message isn't there, all measures fall back to 0, and the height of 0 keeps
          // it from counting as shown.
          const { bottom = 0, height = 0 } = document.querySelector(`[role=article][aria-label*="${text}"]`)?.getBoundingClientRect() ?? {};
          // The frame after the one in which it stands there is the first that shows it.
          if (height > 0 && bottom <= innerHeight) requestAnimationFrame(() => done(performance.now() - tapped));
          else if (performance.now() - tapped > 20_000) failed(new Error('The conversation did not open.'));
          else requestAnimationFrame(look);
        };
        const tap = () => {
          tapped = performance.now();
          look();
        };
        // The capture phase starts the clock before the app handles the click. A click comes with
        // the release, so the 60 ms for which the finger stays down aren't counted.
        document.addEventListener('click', tap, { capture: true, once: true });
      }),
    newest,
  );
  await page.getByText('Old Friend', { exact: true }).click({ delay: 60 });
  return shown;
}

/** As after 500 unread messages; then one more comes in. */
async function holdMany(store: Store, count: number) {
  // The message at the head of the list serves as the pattern for the made ones, which keeps the
  // fields that aren't replaced in their real shape. Without an open conversation there is none to
  // copy.
  const [known] = store.getState().messages.years ?? [];
  if (!known) throw new Error('The conversation is not open.');
  // Spaces the messages a second apart, beginning one second after the known one, so their times
  // and their numbers run in the same order.
  const at = (n: number) => new Date(Date.parse(known.createdAt) + n * 1000).toISOString();
  const unread = Array.from({ length: count }, (_, n) => ({ ...known, id: `unread-${n}`, content: `Unread ${n}`, createdAt: at(n + 1) }));
  // Turned round because the newest stands first: `unread-499` leads and `unread-0` ends the list.
  store.getState().setMessages('years', unread.reverse());
}

/** How many messages React gives new texts to when one comes in. */
async function receive(store: Store, { n, sender }: { n: number; sender: string }) {
  const texts = () => [...document.querySelectorAll('[role=article]')].map((one) => one.querySelector('[dir=auto]') ?? one);
  // React keeps the current properties of an element on the element itself, under a key with this
  // beginning and a changing end. A new object there means that the element was given properties
  // again, even if they are equal in content.
  const propsOf = (text: Element) => Object.entries(text).find(([key]) => key.startsWith('__reactProps'))?.[1];
  const before = new Map(texts().map((text) => [text, propsOf(text)]));
  const [known] = store.getState().messages.years ?? [];
  if (!known) throw new Error('The conversation is not open.');
  const news = { ...known, id: `news-${n}`, content: `News ${n}`, senderId: sender, createdAt: new Date(Date.now() + n).toISOString() };
  store.getState().setMessages('years', (window) => [news, ...window]);
  // The comma ends the number, so that `News 1,` isn't found in the label of `News 10,`.
  while (!document.querySelector(`[role=article][aria-label*="News ${n},"]`)) await new Promise(requestAnimationFrame);
  // Leaves time for drawing that follows the first appearance, which should count too.
  await new Promise((done) => setTimeout(done, 400));
  // An element that wasn't there before has no entry in the map and so counts as changed. The new
  // message itself therefore makes 1, and anything above that was drawn again.
  return texts().filter((text) => before.get(text) !== propsOf(text)).length;
}

/** How many messages change their properties while somebody writes. */
async function write(page: Page, text: string) {
  const count = () =>
    page.evaluate(() => {
      // Keeps the last state on the global object, so that the next call into the page can compare
      // with it.
      const held = globalThis as { before?: Map<Element, unknown> };
      const articles = [...document.querySelectorAll('[role=article]')];
      const propsOf = (one: Element) => Object.entries(one).find(([key]) => key.startsWith('__reactProps'))?.[1];
      const drawn = articles.filter((one) => held.before?.get(one) !== propsOf(one)).length;
      held.before = new Map(articles.map((one) => [one, propsOf(one)]));
      return drawn;
    });
  // Only sets the starting point; its answer means nothing and is dropped. The second count then
  // tells what changed during the typing, and a message drawn several times counts once.
  await count();
  await page.getByPlaceholder(/^Message /).pressSequentially(text);
  return count();
}

/** From a press on the arrow to the frame in which the next hit is in view. */
async function step(store: Store) {
  const { messageSearchResults: hits, messageSearchIndex: at } = store.getState();
  // The index wraps round: from 19 of 20 hits the next is 0. The search gives messages whose id is
  // also the id of their element.
  const next = hits?.[(at + 1) % hits.length]?.id ?? '';
  const pressed = performance.now();
  document.querySelector<HTMLElement>('[aria-label="Next result"]')?.click();
  while (performance.now() - pressed < 10_000) {
    await new Promise(requestAnimationFrame);
    const { top = -1, bottom = 0, height = 0 } = document.getElementById(next)?.getBoundingClientRect() ?? {};
    // The hit has to lie in the window with its full height; a part of it isn't enough.
    if (height && top >= 0 && bottom <= innerHeight) return performance.now() - pressed;
  }
  throw new Error('The hit did not come into view.');
}

/** An open conversation in the exported web build. */
export async function measure(): Promise<Figure[]> {
  const world = await openWorld();
  try {
    const me = world.server.people.find(({ alias }) => alias === 'Mara')?.id ?? '';
    const { page, context } = await world.enter('Mara');
    // Ten rounds of 10,000, starting at 0, 10,000 and so on up to 90,000, so no single call has to
    // write all of them.
    for (let first = 0; first < MESSAGES; first += 10_000) await inDatabase(page, fill, { me, first, count: 10_000 });
    // Names the last message by its padded number, here `m099999`.
    await inDatabase(page, befriend, { me, last: `m${String(MESSAGES - 1).padStart(6, '0')}` });

    const opened: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      // Each time as after a start, when nothing of the conversation is held yet.
      await page.goto(world.address);
      await page.getByText('Old Friend', { exact: true }).waitFor();
      await page.waitForTimeout(4000);
      // Without a network the first page can come only from what the browser already has. The line
      // must be back before the next round, which loads the app from its address again.
      await context.setOffline(true);
      opened.push(await openConversation(page, `Text ${MESSAGES - 1}:`));
      await context.setOffline(false);
    }

    await inStore(page, holdMany, WINDOW);
    await page.getByLabel(`Unread ${WINDOW - 1},`).waitFor();
    await page.waitForTimeout(1000);
    const drawn: number[] = [];
    // Of the six messages, numbers 0 and 3 are from the reader and the other four from the friend,
    // so both kinds are covered.
    for (let n = 0; n < 6; n++) drawn.push(await inStore(page, receive, { n, sender: n % 3 ? 'friend' : me }));
    const keys = await write(page, 'On my way');

    await page.getByPlaceholder(/^Message /).fill('');
    await page.getByRole('button', { name: 'Chat options' }).click();
    await page.getByRole('menuitem', { name: 'Search' }).click();
    await page.getByLabel('Search messages...').fill('text');
    // Stepping makes sense only when the hits are there. Seven steps from the first of 20 end at
    // the eighth, so the search doesn't wrap round here.
    await page.getByText('1 of 20').waitFor({ timeout: 60_000 });
    await page.waitForTimeout(2000);
    const steps: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      steps.push(await inStore(page, step, null));
      await page.waitForTimeout(1000);
    }
    const hit = middle(steps);

    // The worst of the six decides, not the middle. The row passes only at exactly 1, since 0
    // would mean that even the new message wasn't seen.
    const most = Math.max(...drawn);
    const first = middle(opened);
    return [
      {
        name: 'a conversation of 100,000 messages, offline, from the tap to its first page',
        value: first,
        unit: 'ms',
        budget: '< 100 ms',
        ok: first < 100,
      },
      { name: 'a step to the next hit, until it is in view', value: hit, unit: 'ms', budget: '< 100 ms', ok: hit < 100 },
      { name: 'messages drawn by a new one in a conversation of 500, at most', value: most, unit: 'boxes', budget: '1', ok: most === 1 },
      { name: 'messages drawn by nine keys pressed in the composer', value: keys, unit: 'boxes', budget: '0', ok: keys === 0 },
    ];
  } finally {
    await world.close();
  }
}
