/*
 * Uses the app as hands do, by keyboard, mouse and finger, and checks where the focus lands, what
 * is closed and what stays. The tests share one world, but each opens windows of its own in it, so
 * what one writes or creates is still there for the later ones. focused tells what has the focus
 * and is often polled, as the focus may move only after the screen has changed; strengthOf tells
 * how faint something is drawn. Each test ends by asking that the page reported no problems.
 */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { pull } from './pull';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test('each screen has its title and begins at its heading; the settings are left by mouse, by touch and by keyboard', async () => {
  const { page, problems } = await world.person({ hasTouch: true });
  const back = page.getByRole('button', { name: 'Back', exact: true });
  const settings = page.getByRole('heading', { name: 'Settings', exact: true });
  const dataSettings = page.getByRole('heading', { name: 'Data Settings' });
  await page.getByRole('button', { name: 'Try the demo' }).click();
  await page.getByRole('tab', { name: 'You' }).click();

  const ways = {
    mouse: () => back.click(),
    touch: () => back.tap(),
    // Goes on with Tab until the arrow has the focus, at most ten times, so an arrow that can't be
    // reached ends in a failed wait and not in an endless loop.
    async keyboard() {
      for (let steps = 0; steps < 10 && !(await back.evaluate((arrow) => arrow === document.activeElement)); steps++)
        await page.keyboard.press('Tab');
      await page.keyboard.press('Enter');
    },
    escape: () => page.keyboard.press('Escape'),
  };
  // Each way is used twice, from the data settings to the settings and from there out, so that the
  // next one starts from the same place.
  for (const goBack of Object.values(ways)) {
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.getByText('Data and storage').click();
    await expect.poll(() => focused(page)).toBe('Data Settings');
    await expect.poll(() => page.title()).toBe('Data Settings – Mivra');
    await goBack();
    await settings.waitFor();
    await dataSettings.waitFor({ state: 'detached' });
    await expect.poll(() => page.title()).toBe('Settings – Mivra');
    await goBack();
    await settings.waitFor({ state: 'detached' });
  }
  expect(problems).toEqual([]);
});

/** Signs that are drawn have no words. */
const focused = (page: Page) =>
  page.evaluate(() => {
    const { activeElement: now } = document;
    // A label goes before the text, and without either the result is empty.
    return (now?.getAttribute('aria-label') ?? now?.textContent ?? '').replace(/[\ue000-\uf8ff]/g, '');
  });

test('the keyboard finds only what is seen, and comes back to where it was', async () => {
  const { page, problems } = await world.enter('Mara');
  const isAt = (name: string) => expect.poll(() => focused(page)).toContain(name);
  await page.getByPlaceholder('Search').click();
  await page.keyboard.type('ami');
  await page.getByRole('button', { name: 'Jonas' }).waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Clear search' }).press('Enter');
  await page.getByRole('tab', { name: 'You' }).press('Enter');
  const stops: string[] = [];
  for (let steps = 0; steps < 8; steps++) {
    await page.keyboard.press('Tab');
    stops.push(await focused(page));
  }
  // Compares whole names. The button belongs to the chats, which are no longer seen, so Tab must
  // not stop there.
  expect(stops).not.toContain('New message');

  await page.getByRole('tab', { name: 'Chats' }).press('Enter');
  await page.getByRole('button', { name: 'Amina' }).focus();
  await page.keyboard.press('ArrowLeft');
  // The arrow key opens what can be done with the chat and moves the focus to it; Escape has to
  // give it back.
  await isAt('Mute');
  await page.keyboard.press('Escape');
  await isAt('Amina');
  await page.getByRole('button', { name: 'Jonas' }).press('Enter');

  await page.getByPlaceholder('Message Jonas').fill('by hand');
  await page.keyboard.press('Enter');
  await page.getByRole('article', { name: 'by hand' }).press('Enter');
  await isAt('Copy');
  await page.keyboard.press('Escape');
  await isAt('by hand');
  await page.getByRole('button', { name: 'Emojis and GIFs' }).press('Enter');
  await page.getByRole('tab', { name: 'Emoji' }).focus();
  // All emojis are one stop, and so are their categories.
  for (const [key, place] of [
    ['Tab', '😀'],
    ['ArrowDown', '🙃'],
    ['ArrowRight', '🫠'],
    ['Tab', 'smileys emotion'],
    ['ArrowRight', 'people body'],
    ['Shift+Tab', '👋'],
  ] as const) {
    // Tab enters the emojis as one stop and the arrows move inside, down to 🙃 and on to 🫠. The
    // next Tab reaches the categories, and going on to 'people body' there moves the place among
    // the emojis too, so Shift+Tab comes back to 👋 and not to 🫠.
    await page.keyboard.press(key);
    await isAt(place);
  }
  await page.keyboard.press('Escape');
  await isAt('Message Jonas');
  await page.getByRole('tab', { name: 'Stickers' }).waitFor({ state: 'detached' });

  await page.goBack();
  await page.getByRole('tab', { name: 'Chats' }).waitFor();
  // The chat in the list now carries its last message in its name, so this is the button that
  // opened it.
  await isAt('by hand');
  expect(problems).toEqual([]);
});

test("the browser's back button closes what lies above a screen, and the screen stays", async () => {
  const { page, problems } = await world.enter('Mara');
  const field = page.getByPlaceholder('Message Jonas');
  await page.getByRole('button', { name: 'Jonas' }).click();
  const menu = page.getByRole('menu');
  const sheet = page.getByRole('dialog', { name: 'Safety Number' });
  const question = page.getByRole('alertdialog', { name: 'Clear Chat' });
  // The menu is closed as it is; the sheet and the question are first opened from it by their
  // entry.
  for (const [box, choice] of [[menu], [sheet, 'Verify Safety Number'], [question, 'Clear Chat']] as const) {
    await page.getByRole('button', { name: 'Chat options' }).click();
    if (choice) await menu.getByText(choice).click();
    await box.waitFor();
    // It would wait for another page.
    await page.goBack({ timeout: 100 }).catch(() => {});
    await box.waitFor({ state: 'detached' });
    expect(await field.isVisible()).toBe(true);
  }
  await page.getByRole('button', { name: 'Emojis and GIFs' }).click();
  await page.getByRole('tab', { name: 'Stickers' }).waitFor();
  await page.goBack({ timeout: 100 }).catch(() => {});
  await page.getByRole('tab', { name: 'Stickers' }).waitFor({ state: 'detached' });
  expect(await field.isVisible()).toBe(true);

  // The app itself goes where it wants to, and the question waits for its answer.
  await page.getByRole('button', { name: 'Chat options' }).click();
  await menu.getByText('Clear Chat').click();
  await question.waitFor();
  // This call comes from the page and not from the browser's button: the chat goes, but the
  // question stays until Cancel.
  await page.evaluate(() => history.back());
  await field.waitFor({ state: 'detached' });
  await question.getByText('Cancel').click();
  await question.waitFor({ state: 'detached' });

  // Escape leaves a screen whose field is empty, and takes nobody away from what they write.
  await page.getByRole('button', { name: 'Jonas' }).click();
  await field.fill('half a sentence');
  await page.keyboard.press('Escape');
  expect(await field.isVisible()).toBe(true);
  await field.fill('');
  await page.keyboard.press('Escape');
  await field.waitFor({ state: 'detached' });
  expect(problems).toEqual([]);
});

test('a new group is set up by keyboard alone, by somebody whose screen keeps still', async () => {
  const [{ page, problems }, jonas] = await Promise.all([world.person({ reducedMotion: 'reduce' }), world.enter('Jonas')]);
  /** Every stop on the way counts: one that nobody can see would be among them. */
  async function tabTo(name: string) {
    // Keeps the names met on the way, the one sought last. After twenty stops it gives up, and the
    // caller gets what was met.
    const stops: string[] = [];
    while (stops.length < 20 && !stops.at(-1)?.startsWith(name)) {
      await page.keyboard.press('Tab');
      stops.push(await focused(page));
    }
    return stops;
  }
  await page.getByRole('button', { name: 'Try the demo' }).click();
  await page.getByRole('button', { name: 'New message' }).click();
  await page.getByRole('button', { name: 'New Group' }).click();
  await page.getByRole('checkbox', { name: 'Jonas' }).focus();
  await page.keyboard.press('Space');
  await page.getByRole('button', { name: 'Next' }).click();
  await page.getByRole('button', { name: 'Group Settings' }).press('Enter');

  await page.getByRole('switch', { name: 'Edit Group Settings' }).focus();
  // Just one stop, so nothing unseen lies between the two switches.
  expect(await tabTo('Send Messages')).toEqual(['Send Messages']);
  await page.keyboard.press('Space');
  await page.getByRole('switch', { name: 'Send Messages', checked: false }).waitFor();

  await tabTo('Auto Delete Messages');
  await page.keyboard.press('Enter');
  await page.getByRole('radio', { name: '5 Minutes' }).press('Space');
  // The choice closes itself and the focus returns to the button that opened it, which now also
  // shows the value.
  await page.getByRole('radio', { name: '5 Minutes' }).waitFor({ state: 'detached' });
  expect(await focused(page)).toContain('Auto Delete Messages');
  await page.getByRole('button', { name: 'Auto Delete Messages' }).getByText('5 Minutes').waitFor();

  await page.getByRole('button', { name: 'Back' }).last().press('Enter');
  await page.getByLabel('Group name').fill('Notices');
  await page.getByRole('button', { name: 'Create' }).press('Enter');
  await page.getByPlaceholder('Message Notices').waitFor();
  await jonas.page.getByRole('button', { name: 'Notices' }).click();
  // Sending was switched off above, so Jonas, who didn't make the group, is told why he can't
  // write.
  await jonas.page.getByText('Only admins can write in this group.').waitFor();
  // What led to the group is behind them, in the browser's history too.
  await page.goBack();
  await page.getByRole('button', { name: 'Notices' }).waitFor();
  expect(new URL(page.url()).pathname).toBe('/home');
  expect(problems).toEqual([]);
});

/** Runs in the page. */
function strengthOf(element: Element) {
  // Opacity multiplies through the ancestors: a name at 0.8 in a row at 0.5 is drawn at 0.4. A
  // result of 1 means that nothing fades it.
  let strength = 1;
  for (let part: Element | null = element; part; part = part.parentElement) strength *= Number(getComputedStyle(part).opacity);
  return strength;
}

test('a chat that a finger holds is marked, and stays so when it is let go, wherever the finger lay', async () => {
  const { page, context, problems } = await world.enter('Mara', { hasTouch: true, isMobile: true });
  // A finger that stays down needs the browser's debugging protocol, since touchscreen.tap lifts
  // it at once. Such a session exists only in Chromium.
  const finger = await context.newCDPSession(page);
  const name = page.getByText('Jonas', { exact: true });
  const marked = page.getByRole('button', { name: 'Deselect item', exact: true });
  // The mark comes to lie under the first one.
  for (const x of [25, 200]) {
    const { y = 0 } = (await name.boundingBox()) ?? {};
    // The finger stays down until the mark is there; lifted earlier, it could count as a mere tap.
    await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x, y }] });
    await marked.waitFor();
    await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    // It looks pressed only as long as it is held.
    await expect.poll(() => name.evaluate(strengthOf)).toBe(1);
    // Takes the mark away, so the second round, further right, starts from an unmarked list.
    await marked.tap();
    await page.getByRole('heading', { name: 'Messages' }).waitFor();
  }
  // Pulled aside it shows what can be done with it, and a tap puts it back.
  const place = async () => (await name.boundingBox())?.x ?? 0;
  const before = await place();
  await pull(name, { right: -150 });
  await page.getByRole('button', { name: 'Archive' }).waitFor();
  // The row has to open further than it was pulled: from 80, for instance, to below -75, though
  // the pull alone would bring it to -70.
  await expect.poll(place).toBeLessThan(before - 155);
  await page.touchscreen.tap(30, (await name.boundingBox())?.y ?? 0);
  await page.getByRole('button', { name: 'Archive' }).waitFor({ state: 'detached' });
  await expect.poll(place).toBe(before);
  expect(problems).toEqual([]);
});
