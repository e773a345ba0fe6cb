/*
 * Opens a place in the app, presses one control once and then twice with different pauses, and
 * compares what the window shows afterwards. The single press of each row is the measure for the
 * double presses that follow it, so the table needs no written expectations. Differences are
 * gathered over the whole table and asserted once at the end, so one run names them all. The test
 * runs side by side for mouse and finger at two widths, each in a world of its own.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { Locator, Page } from 'playwright';
import { expect, test } from 'vitest';
import { attach } from './attach';
import { makeFile, makePhoto } from './made-files';
import { open } from './talk';
import { openWorld } from './world';

type Find = (page: Page) => Locator;
/**
 * The table stands before there is a page, so its entries are functions that look up their target
 * when called.
 */
const button =
  (name: string | RegExp): Find =>
  (page) =>
    page.getByRole('button', { name }).filter({ visible: true }).last();
const item =
  (name: string): Find =>
  (page) =>
    page.getByRole('menuitem', { name });
const message =
  (name: RegExp): Find =>
  (page) =>
    page.getByRole('article', { name });
const within =
  (box: Find): Find =>
  (page) =>
    box(page).getByRole('button').first();
const settings = [button('Chat options'), item('Settings')];

/** What opens something, and the way there from a screen. */
const OPENINGS: [screen: 'home' | 'chat' | 'group' | 'settings', ...way: Find[]][] = [
  ['home', button('New message')],
  ['home', button(/Jonas/)],
  ['chat', button('Add attachment')],
  ['chat', button('Emojis and GIFs')],
  ['chat', ...settings],
  ['chat', button('Chat options'), item('Verify Safety Number')],
  ['chat', message(/hello/), item('Delete')],
  ['chat', within(message(/The lake/))],
  ['chat', within(message(/the notes/))],
  ['group', button('Chat options')],
  ['group', button('Chat options'), item('Leave Chat')],
  ['group', ...settings, button('Edit')],
  ['group', ...settings, within((page) => page.getByRole('listitem').filter({ hasText: 'Jonas' }))],
  ['settings', button('Logout')],
  ['settings', button('Appearance')],
];

/** All that a person finds in the window. Lists keep their rows in any order. */
async function seen(page: Page) {
  // Trimming and sorting make a list that only changed its order compare equal. The count of tabs
  // and the address catch what the text alone would not show.
  const lines = (await page.locator('body').ariaSnapshot()).split('\n').map((line) => line.trim());
  return [`${page.context().pages().length} tabs`, page.url(), ...lines.sort()];
}
/** once nothing changes any more */
async function settled(page: Page) {
  // Ends when two readings in a row agree. It has no limit of its own: a page that keeps changing
  // runs until the test's timeout.
  for (let before = ''; ; await wait(250)) {
    const now = await seen(page);
    if (now.join() === before) return now;
    before = now.join();
  }
}

test.concurrent.for([
  { by: 'mouse', width: 390 },
  { by: 'finger', width: 390 },
  { by: 'mouse', width: 1100 },
  { by: 'finger', width: 1100 },
] as const)(
  'a double press opens what one press opens, and nothing more: by $by, $width wide',
  { timeout: 400_000 },
  async ({ by, width }, { onTestFinished }) => {
    const world = await openWorld();
    onTestFinished(world.close);
    const { page, context } = await world.enter('Mara', { viewport: { width, height: 780 }, hasTouch: by === 'finger' });
    const places = { home: world.address, settings: `${world.address}/settingsScreen`, chat: '', group: '' };
    // Jonas comes last because his conversation has to be open for `write`, which looks for his
    // field.
    for (const [place, name] of [
      ['group', 'Sunday hike'],
      ['chat', 'Jonas'],
    ] as const) {
      await page.goto(world.address);
      await open(page, name);
      await page.getByPlaceholder(`Message ${name}`).waitFor();
      places[place] = page.url();
    }
    const write = async (text: string) => {
      await page.getByPlaceholder('Message Jonas').fill(text);
      await button('Send')(page).click();
    };
    await write('hello');
    await attach(page, 'Select Photos & Videos', [await makePhoto(page, 1)]);
    await write('The lake');
    await attach(page, 'Select Files', [makeFile('notes.txt', 400)]);
    await write('and the notes');
    await message(/the notes.*sent/)(page).waitFor();
    // Takes effect at the next load, before the page's own scripts, and at every load after that.
    await page.addInitScript(() => Object.assign(window, { isHasty: true }));

    const press = async (target: Locator, ...pauses: number[]) => {
      // The box is measured against the viewport, as are the presses, so the scrolling has to come
      // first.
      await target.scrollIntoViewIfNeeded();
      const box = (await target.boundingBox()) ?? expect.fail('There is nothing to press.');
      // Worked out once, so the second press lands on the same point whatever lies there by then.
      const at = [box.x + box.width / 2, box.y + box.height / 2] as const;
      const once = () => (by === 'finger' ? page.touchscreen.tap(...at) : page.mouse.click(...at));
      let last = once();
      for (const pause of pauses) {
        await wait(pause);
        // Nobody presses again before they have let go, however busy the machine is.
        last = last.then(once);
      }
      await last;
    };
    // A line that is there twice instead of once is in neither list below, but the row is still
    // recorded, as the whole text is compared.
    const wrong: unknown[] = [];
    for (const [index, [screen, ...way]] of OPENINGS.entries()) {
      let expected: string[] = [];
      // The empty list has to stay first, since that pass fills `expected`.
      for (const pauses of [[], [50], [150], [300]]) {
        await page.goto(places[screen]);
        // The way is walked by keyboard, and only its last step gets the presses: for Settings,
        // 'Chat options' takes Enter and 'Settings' is pressed twice.
        for (const find of way.slice(0, -1)) await find(page).press('Enter');
        const opener = way.at(-1)?.(page) as Locator;
        await opener.waitFor();
        await settled(page);
        // What has just come up takes no press yet.
        if (way.length > 1) await wait(400);
        await press(opener, ...pauses);
        // Gives a late second opening time to show, before two equal readings count as rest.
        await wait(600);
        const now = await settled(page);
        if (!pauses.length) expected = now;
        else if (now.join() !== expected.join())
          wrong.push({
            index,
            pauses,
            missing: expected.filter((line) => !now.includes(line)),
            more: now.filter((line) => !expected.includes(line)),
          });
        // A tab left open would be counted in the next pass.
        for (const tab of context.pages()) if (tab !== page) await tab.close();
      }
    }
    expect(wrong).toEqual([]);
  },
);
