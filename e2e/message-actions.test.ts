/*
 * Takes two people, and then a group of three, through what can be done with a message that has
 * been sent, and checks the effect in the other windows. The first test is one long conversation
 * in which every part builds on the messages and scroll positions left by the one before, so its
 * parts can't change places. Mara mostly uses touch, Jonas the mouse and the keyboard. Holding and
 * swiping are sent as single touch events through the browser's debugging protocol, as they need a
 * separate start, movement and end.
 */
import type { Locator, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

/**
 * The name is used as a pattern and the first match is pressed, so other buttons that contain the
 * name and come later don't matter.
 */
const open = (page: Page, name: string) =>
  page
    .getByRole('button', { name: new RegExp(name) })
    .first()
    .click();
async function write(page: Page, ...texts: string[]) {
  for (const text of texts) {
    await page.getByPlaceholder(/^Message /).fill(text);
    await page.getByRole('button', { name: 'Send', exact: true }).click();
  }
}
/**
 * Takes the last match in the page, so the newer of two similar messages is meant.
 */
const message = (page: Page, words: string | RegExp) => page.getByRole('article', { name: words }).last();
const choose = (page: Page, name: string) => page.getByRole('menuitem', { name }).click();

/** A finger on the middle of something, for so long or so far. */
async function touch(page: Page, target: Locator, { holdMs = 0, right = 0 }) {
  // The box is measured once and nothing is scrolled to. The target must be in sight and at rest,
  // which is why several calls come after a pause.
  const box = await target.boundingBox();
  if (!box) throw new Error('There is nothing to touch.');
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  const device = await page.context().newCDPSession(page);
  // The points are optional because the protocol wants an empty list when the finger is lifted.
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    device.send('Input.dispatchTouchEvent', { type, touchPoints });
  await send('touchStart', { x, y });
  await page.waitForTimeout(holdMs);
  // With `right` at 0 the loop doesn't run and the finger stays where it is. With 80 it moves in
  // eight steps of 10 pixels, always at the same height.
  for (let step = 1; right && step <= 8; step++) await send('touchMove', { x: x + (right * step) / 8, y });
  await send('touchEnd');
}

test('two people answer, react, correct, pin and take back, by finger, mouse and keyboard', async () => {
  const mara = await world.enter('Mara', { hasTouch: true, isMobile: true });
  const jonas = await world.enter('Jonas', { viewport: { width: 1100, height: 780 } });
  await open(mara.page, 'Jonas');
  await open(jonas.page, 'Mara');
  // Seventeen messages in all, so that the first one lies far enough back to be worth a jump.
  await write(jonas.page, 'The first of many', ...Array.from({ length: 16 }, (_, n) => `Thought ${n + 1}`));
  await message(mara.page, /Thought 16/).waitFor();

  // Answered by a swipe; a press on the quote leads to the original, however far back it is.
  await message(mara.page, /Thought 14/).waitFor();
  await mara.page.waitForTimeout(500);
  // The swipe opens an answer to this very message; it is cancelled again, so that it can't attach
  // itself to what is written later.
  await touch(mara.page, message(mara.page, /Thought 14/), { right: 80 });
  await mara.page.getByRole('group', { name: 'Answer' }).getByText('Thought 14').waitFor();
  await mara.page.getByRole('button', { name: 'Answer: cancel' }).click();
  await mara.page.getByRole('feed').evaluate((feed) => {
    feed.scrollTop = 0;
  });
  await message(mara.page, /The first of many/).waitFor();
  await mara.page.waitForTimeout(500);
  // The finger that opens the menu chooses nothing there, wherever it is lifted.
  for (const words of [/The first of many/, /Thought 2,/, /Thought 4/, /Thought 6/, /Thought 8/]) {
    await touch(mara.page, message(mara.page, words), { holdMs: 500 });
    // If lifting the finger had chosen something, the menu would be gone by now. The five messages
    // lie at different heights, so the menu opens in different places around the finger.
    await mara.page.waitForTimeout(300);
    await mara.page.getByRole('menuitem', { name: 'Forward' }).waitFor();
    await mara.page.keyboard.press('Escape');
  }
  await touch(mara.page, message(mara.page, /The first of many/), { holdMs: 500 });
  await choose(mara.page, 'Reply');
  await write(mara.page, 'That was long ago');
  // The quote says 'You' to Jonas, who wrote the original, and 'Jonas' to Mara.
  await jonas.page.getByRole('button', { name: 'Answers You' }).click();
  await expect.poll(() => message(jonas.page, /The first of many/).isVisible()).toBe(true);

  // Both react, and see who did.
  await message(jonas.page, /The first of many/).click({ button: 'right' });
  await choose(jonas.page, 'React with ❤️');
  await mara.page.getByRole('button', { name: 'Answers Jonas' }).click();
  // A press on what still moves would scroll the list once more.
  await mara.page.waitForTimeout(1000);
  // Pressing the reaction that is there adds her own to it, so the count goes from 1 to 2.
  await mara.page.getByRole('button', { name: '❤️ 1' }).click();
  const chip = jonas.page.getByRole('button', { name: '❤️ 2' });
  await chip.click({ button: 'right' });
  await expect
    .poll(() =>
      jonas.page
        .getByRole('dialog')
        .getByText(/Mara|Jonas/)
        .count(),
    )
    .toBe(2);
  await jonas.page.keyboard.press('Escape');

  // Corrected with the keyboard alone. The menu gives the focus back to its message.
  await jonas.page.getByRole('button', { name: /newest/i }).click();
  await write(jonas.page, 'Until sundy');
  // Enter opens the menu from the focused message, and after Escape the focus has to be on it
  // again, or the keyboard would have lost its place.
  await message(jonas.page, /Until sundy/).focus();
  await jonas.page.keyboard.press('Enter');
  await jonas.page.getByRole('menuitem', { name: 'Copy' }).waitFor();
  await jonas.page.keyboard.press('Escape');
  await expect.poll(() => jonas.page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toMatch('Until sundy');
  const edit = async () => {
    await message(jonas.page, /Until sundy/).press('Enter');
    await jonas.page.getByRole('menuitem', { name: 'Edit' }).press('Enter');
  };
  await edit();
  await jonas.page.getByRole('button', { name: 'Editing message: cancel' }).press('Enter');
  // After a cancelled correction the focus belongs in the field, not on the button that has just
  // vanished.
  await expect.poll(() => jonas.page.evaluate(() => document.activeElement?.getAttribute('placeholder'))).toBe('Message Mara');
  await edit();
  await jonas.page.getByPlaceholder('Message Mara').fill('Until Sunday');
  // While correcting, Enter saves the change instead of sending a new message; Mara's window shows
  // it as edited.
  await jonas.page.keyboard.press('Enter');
  await message(mara.page, /Until Sunday.*edited/).waitFor();

  await message(jonas.page, /Until Sunday/).click({ button: 'right' });
  await choose(jonas.page, 'Pin');
  await mara.page.getByText('Jonas pinned a message').waitFor();
  // She is still at the message that the quote led her to.
  await mara.page.getByRole('button', { name: /newest/i }).click();
  // The jump to the newest message has to come to rest, since the touch goes to a place measured
  // once.
  await mara.page.waitForTimeout(1000);
  await touch(mara.page, message(mara.page, /Until Sunday/), { holdMs: 500 });
  await choose(mara.page, 'Unpin');
  await jonas.page.getByText('Mara unpinned a message').waitFor();

  // What is taken back is gone from the answer too.
  await jonas.page.getByRole('button', { name: 'Answers You' }).click();
  await message(jonas.page, /The first of many/).click({ button: 'right' });
  await choose(jonas.page, 'Delete');
  await jonas.page.getByRole('button', { name: 'Delete for everyone' }).click();
  // Whoever writes on at once loses no letter to the question that closes.
  await jonas.page.getByPlaceholder('Message Mara').click();
  // Ten characters, 30 ms apart, take about a third of a second, so the typing goes on while the
  // question closes.
  await jonas.page.keyboard.type('Never mind', { delay: 30 });
  expect(await jonas.page.getByPlaceholder('Message Mara').inputValue()).toBe('Never mind');
  await jonas.page.getByPlaceholder('Message Mara').fill('');
  await mara.page.getByRole('button', { name: 'Answers Jonas' }).getByText('Message deleted').waitFor();

  // In a tunnel she corrects and deletes, and closes the app before it ends.
  await mara.context.setOffline(true);
  await touch(mara.page, message(mara.page, /That was long ago/), { holdMs: 500 });
  await choose(mara.page, 'Edit');
  await mara.page.getByPlaceholder('Message Jonas').fill('That was yesterday');
  await mara.page.getByRole('button', { name: 'Save' }).click();
  // Her own window shows the correction while she is still offline, before the server can know of
  // it.
  await message(mara.page, /That was yesterday/).waitFor();
  await mara.context.setOffline(false);
  // The reload follows as soon as the line is back. A correction that was waiting only in the
  // page's memory could be lost here.
  await mara.page.reload();
  for (const { page } of [mara, jonas]) await message(page, /That was yesterday.*edited/).waitFor();

  await mara.page.getByRole('button', { name: 'Chat options' }).click();
  await choose(mara.page, 'Clear Chat');
  await mara.page.getByRole('button', { name: 'Clear', exact: true }).click();
  await open(mara.page, 'Jonas');
  // Loaded once more, so that a conversation that was only hidden, or that came back from storage,
  // would show.
  await mara.page.reload();
  await mara.page.getByPlaceholder('Message Jonas').waitFor();
  await write(jonas.page, 'Still there?');
  await message(mara.page, /Still there/).waitFor();
  // The new message has arrived by now, so a count of 1 means that it stands alone and the cleared
  // ones are gone.
  expect(await mara.page.getByRole('article').count()).toBe(1);
  // Clearing concerns only her side: Jonas still has the older messages.
  await message(jonas.page, /That was yesterday/).waitFor();
  expect([...mara.problems, ...jonas.problems]).toEqual([]);
}, 180_000);

test('in a group everybody sees what is corrected, given and taken back', async () => {
  const people = await Promise.all(['Mara', 'Jonas', 'Amina'].map((name) => world.enter(name)));
  // `map` forgets how many there are; the cast tells the compiler that there are exactly three
  // pages.
  const [mara, jonas, amina] = people.map(({ page }) => page) as [Page, Page, Page];
  for (const page of [mara, jonas, amina]) await open(page, 'Sunday hike');
  await write(mara, 'Who brings the bred?');
  for (const page of [jonas, amina]) await message(page, /Who brings the bred/).waitFor();
  await message(mara, /Who brings the bred/).click({ button: 'right' });
  await choose(mara, 'Edit');
  await mara.getByPlaceholder(/^Message /).fill('Who brings the bread?');
  await mara.keyboard.press('Enter');
  for (const page of [jonas, amina]) {
    await message(page, /Who brings the bread/).click({ button: 'right' });
    // Waits for an entry that must be there. Without it the count of 'Pin' could be 0 simply
    // because the menu had not opened yet.
    await page.getByRole('menuitem', { name: 'Forward' }).waitFor();
    expect(await page.getByRole('menuitem', { name: 'Pin' }).count(), 'only the group’s admin may pin').toBe(0);
    await choose(page, 'React with 👍');
  }
  // Two of the three have reacted, and all three windows must arrive at the same number, also that
  // of the one who didn't.
  for (const page of [mara, jonas, amina]) await page.getByRole('button', { name: '👍 2' }).waitFor();
  await message(mara, /Who brings the bread/).click({ button: 'right' });
  await choose(mara, 'Delete');
  await mara.getByRole('button', { name: 'Delete for everyone' }).click();
  for (const page of [jonas, amina]) {
    await message(page, /This message was deleted/).waitFor();
    // Seen once, the deletion might exist only on the screen; after the reload it must have been
    // stored.
    await page.reload();
    await message(page, /This message was deleted/).waitFor();
  }
}, 120_000);
