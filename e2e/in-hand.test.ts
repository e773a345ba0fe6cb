/*
 * Drives the chat app in real browser windows and checks that what somebody has begun survives
 * what happens around it: a draft, the focus, an open answer, a scroll position. One world is
 * opened for all tests, while each test enters its own people and loses their browser contexts
 * afterwards. Small helpers find fields, messages and buttons by role and visible state, and the
 * tests string them together as a person would act. Each test ends by expecting that its main
 * person's list of problems is empty.
 */
import type { Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { attach } from './attach';
import { makePhoto } from './made-files';
import { pull } from './pull';
import { open } from './talk';
import { openWorld } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld({ pullsToReload: true });
});
// If opening the world fails, the variable is still undefined; the question mark keeps this
// cleanup from adding a second error to the first.
afterAll(() => world?.close());
/** Somebody's former window would read what is to be unread in the next one. */
afterEach(async () => {
  // Only the contexts go; the browser itself stays open, because the next test enters its people
  // through the same world.
  for (const context of world.browser.contexts()) await context.close();
});

const PHONE = { width: 390, height: 780 };
/** what a phone's keyboard leaves */
const TYPING = { width: 390, height: 360 };
/**
 * There is no `last()` here, so filling or tapping needs exactly one visible field; two at once
 * make Playwright throw instead of choosing one.
 */
const field = (page: Page) => page.getByPlaceholder(/^Message /).filter({ visible: true });
/**
 * A string matches any part of the accessible name, whatever its case, so 'One apple' finds 'One
 * apple a day'. Of several matches the last in the page counts. The locator is looked up again at
 * each use and so survives a reload.
 */
const message = (page: Page, text: string | RegExp) => page.getByRole('article', { name: text }).filter({ visible: true }).last();
const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).filter({ visible: true }).last().click();
/**
 * Sends the texts one after the other in the given order, but doesn't wait until they have
 * arrived. Whoever needs that has to wait for the message itself.
 */
async function send(page: Page, ...texts: string[]) {
  for (const text of texts) {
    await field(page).fill(text);
    await press(page, /^Send$/);
  }
}
async function choose(page: Page, text: string | RegExp, option: string) {
  // Enter opens the menu of the focused message and Enter chooses in it, so the same helper serves
  // the touch page and the mouse pages.
  await message(page, text).press('Enter');
  await page.getByRole('menuitem', { name: option }).press('Enter');
}
/**
 * Returns an unfinished poll: the caller has to add the matcher and await it, or nothing is
 * checked. Only the lower edge counts. In a window 360 high, a button at 310 with a height of 44
 * ends at 354 and passes; at 330 it would end at 374 and fail. Without a box the result is null,
 * which isn't true either, so the poll goes on.
 */
const inWindow = (page: Page, name: string) =>
  expect.poll(async () => {
    const box = await page.getByRole('button', { name, exact: true }).filter({ visible: true }).last().boundingBox();
    return box && box.y + box.height <= (page.viewportSize()?.height ?? 0);
  });

test('on a phone whoever answers and corrects sees what they write, and nothing that was begun is lost', async () => {
  const { page, problems } = await world.enter('Mara', { viewport: PHONE, hasTouch: true, isMobile: true });
  // Counting starts after she has entered, so only loads that come later are counted.
  let loads = 0;
  page.on('load', () => loads++);
  await page.waitForTimeout(1000);
  for (const down of [340, 500, 500]) {
    await pull(page.getByRole('heading', { name: 'Messages' }), { down, speed: 900 });
    // A reload needs a moment to begin. Without the pause the count could be read before the load
    // that it should catch.
    await page.waitForTimeout(500);
  }
  expect(loads, 'pulled down').toBe(0);

  // Two fingers enlarge whatever they lie on.
  const gestures = await page.getByText('Jonas', { exact: true }).evaluate((name) => {
    // An ancestor can take away a gesture that the element itself allows, so the values are
    // gathered from the name up to the root.
    const found: string[] = [];
    for (let box: Element | null = name; box; box = box.parentElement) found.push(getComputedStyle(box).touchAction);
    return found;
  });
  // A value such as `pan-y` alone forbids enlarging and would be left in the list; `pan-y
  // pinch-zoom` passes.
  expect(gestures.filter((one) => !/auto|manipulation|pinch-zoom/.test(one))).toEqual([]);

  await open(page, 'Jonas');
  // Gives eleven lines, the heading and ten things. That length is needed further down, where the
  // same text fills the field in a low window.
  const list = ['For Sunday:', ...'bread cheese apples map water knife rope tent stove lamp'.split(' ')].join('\n- ');
  // The short messages run from 'Thought 10' to 'Thought 21'. All numbers have two digits, so none
  // is the beginning of another.
  await send(page, list, ...Array.from({ length: 12 }, (_, at) => `Thought ${at + 10}`));
  // The one that is answered stays above the keyboard, further up too.
  await pull(message(page, /Thought 14/), { down: 250 });
  await page.waitForTimeout(1000);
  const lowest = page.getByRole('article', { name: /Thought 1[4-9]/ });
  const answered = await lowest.evaluateAll((all) => {
    const bottom = all[0]?.closest('[role=feed]')?.getBoundingClientRect().bottom ?? 0;
    // Keeps the messages that end above the lower edge of the list and then takes the one that
    // starts furthest down. With lower edges at 480, 530 and 580 in a list that ends at 560, it is
    // the second.
    const seen = all.filter((one) => one.getBoundingClientRect().bottom <= bottom);
    seen.sort((a, b) => b.getBoundingClientRect().top - a.getBoundingClientRect().top);
    return /Thought \d+/.exec(seen[0]?.getAttribute('aria-label') ?? '')?.[0] ?? '';
  });
  // The answer is begun at full height and the window shrinks afterwards, in the order in which a
  // keyboard would appear.
  await choose(page, answered, 'Reply');
  await page.setViewportSize(TYPING);
  await expect
    .poll(() =>
      message(page, answered).evaluate((one) => {
        // Both boxes are measured anew at each attempt, since the list changes its height with the
        // window. One pixel of tolerance allows for fractions.
        const feed = one.closest('[role=feed]')?.getBoundingClientRect();
        const { top, bottom } = one.getBoundingClientRect();
        return feed && top >= feed.top - 1 && bottom <= feed.bottom + 1;
      }),
    )
    .toBe(true);
  // Emojis make way for the keyboard, also where the field has kept the focus.
  await page.setViewportSize(PHONE);
  // On a busy machine a tap arrives after it has been made.
  const arrived = field(page).evaluate((one) => new Promise((done) => one.addEventListener('click', () => done(true), { once: true })));
  // The listener's promise is awaited only after the tap. Awaited before it, it would never end,
  // because this very tap fulfils it.
  await field(page).tap();
  await arrived;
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
    // The long message was sent before the twelve short ones, so it has to be scrolled to before
    // its menu can be opened.
    await page.getByRole('feed').evaluate((feed) => feed.scrollTo(0, 0));
    await choose(page, /For Sunday/, option);
    // The field holds all eleven lines before the window shrinks; a field that kept its full
    // height could push the button out of sight.
    await field(page).fill(list);
    await page.setViewportSize(TYPING);
    await inWindow(page, button).toBe(true);
    // The pattern fits the cancel button of an answer as well as that of a correction. The second
    // round needs the field free of the first.
    await page.getByRole('button', { name: /: cancel$/ }).press('Enter');
  }
  expect(problems).toEqual([]);
});

test('with a mouse one types on after a photo and a call, and copies what is marked', async () => {
  const { page, context, problems } = await world.enter('Amina', { viewport: { width: 1100, height: 780 } });
  // Reading the clipboard from the page needs a permission, and so does the microphone for the
  // call further down.
  await context.grantPermissions(['clipboard-read', 'clipboard-write', 'microphone']);
  const copied = () => expect.poll(() => page.evaluate(() => navigator.clipboard.readText()));
  await open(page, 'Mara');
  await send(page, 'One apple a day', 'Two pears', 'Three plums');
  await field(page).click();
  await attach(page, 'Select Photos & Videos', [await makePhoto(page, 1)]);
  // The keyboard types into whatever has the focus. Nobody clicks the field after attaching, so
  // the text arrives only if the focus came back by itself.
  await page.keyboard.type('The lake');
  await expect.poll(() => field(page).inputValue()).toBe('The lake');
  await page.keyboard.press('Enter');

  // An answer that was begun outlives a look at a photo.
  await choose(page, /Two pears/, 'Reply');
  await message(page, /The lake/)
    .getByRole('button')
    .first()
    .click();
  await page.getByRole('button', { name: 'Save' }).waitFor();
  // A press in the middle of the 1100 wide window closes the photo. The Escape that follows finds
  // no photo any more, and must not take the answer away either.
  await page.mouse.click(550, 300);
  await page.getByRole('button', { name: 'Save' }).waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');
  await page.getByRole('group', { name: 'Answer' }).getByText('Two pears').waitFor();

  // A file that is dropped beside everything doesn't take the app's place.
  const isKept = () => {
    // `dispatchEvent` returns false when a listener has prevented the default of a cancelable
    // event. The negation therefore gives true when the app has kept the browser from opening the
    // file.
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['x'], 'x.txt'));
    return !document.body.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  };
  expect(await page.evaluate(isKept)).toBe(true);

  // Marked over several messages, by a mouse that goes from the first to the last.
  await page.reload();
  // Presses one pixel inside the start of the first text and lets go in the middle of the last.
  // With the same text given twice, this marks roughly its first half.
  const mark = async (from: string, to: string) => {
    // A missing box ends the test with the text that was looked for; as `expect.fail` never
    // returns, the box is known to exist afterwards.
    const endOf = async (text: string) => (await message(page, text).getByText(text).first().boundingBox()) ?? expect.fail(text);
    const [first, last] = [await endOf(from), await endOf(to)];
    await page.mouse.move(first.x + 1, first.y + first.height / 2);
    await page.mouse.down();
    await page.mouse.move(last.x + last.width / 2, last.y + last.height / 2, { steps: 5 });
    await page.mouse.up();
  };
  await message(page, 'One apple').waitFor();
  await page.waitForTimeout(500);
  // The first press after that opens what it is on.
  await message(page, /The lake/)
    .getByRole('button')
    .first()
    .click();
  await page.getByRole('button', { name: 'Save' }).waitFor({ timeout: 5000 });
  await page.keyboard.press('Escape');
  await message(page, 'One apple').waitFor();
  await mark('One apple a day', 'Three plums');
  await page.keyboard.press('Control+c');
  await copied().toMatch(/^One apple a day[\s\S]*Two pears[\s\S]*Three/);
  // A mouse that begins on what is marked would carry it away.
  await page.evaluate(() => getSelection()?.removeAllRanges());
  await mark('One apple a day', 'One apple a day');
  const marked = message(page, /One apple/).getByText('One apple a day');
  // Eight pixels from the corner lies on the marked half, so the menu is opened on the selection
  // and not beside it.
  await marked.click({ button: 'right', position: { x: 8, y: 8 } });
  await page.getByRole('menuitem', { name: 'Copy' }).click();
  // Accepts 'One', 'One app' or anything between 'One' and 'One apple', but not 'One apple a day':
  // the marked part has to be copied, not the whole message.
  await copied().toMatch(/^One( a(p(p(l(e)?)?)?)?)?$/);

  // Whoever accepts a call by a double click talks, and types on after it.
  const mara = await world.enter('Mara');
  await open(mara.page, 'Amina');
  await field(page).click();
  await page.evaluate(() => Object.assign(window, { isHasty: true }));
  await press(mara.page, 'Voice call');
  const accept = page.getByRole('button', { name: 'Accept call' });
  await accept.waitFor();
  await page.waitForTimeout(1000);
  // The place is measured once, before the first press. The second press goes to the same point
  // whether or not the button is still there.
  const { x, y, width, height } = (await accept.boundingBox()) ?? expect.fail('Nobody calls.');
  for (const pause of [300, 0]) {
    await page.mouse.click(x + width / 2, y + height / 2);
    await page.waitForTimeout(pause);
  }
  // A running timer shows that the second press has not ended the call.
  await page.getByRole('dialog').getByRole('timer').waitFor();
  await page.waitForTimeout(500);
  await press(page, 'Hang up');
  await page.getByRole('button', { name: 'Hang up' }).waitFor({ state: 'detached' });
  // The field was clicked before the call and not since, so these words reach it only if the focus
  // has been given back.
  await page.keyboard.type(' and more');
  await expect.poll(() => field(page).inputValue()).toBe(' and more');
  expect(problems).toEqual([]);
}, 120_000);

test('an old correction that is refused leaves whoever writes something else alone', async () => {
  const { page, context, problems } = await world.enter('Mara');
  // A slow line, at the end of which the server says no.
  await context.routeWebSocket(/\/socket\/websocket/, (socket) => {
    // What the server says still passes through by itself. What the page says no longer does once
    // `onMessage` is set, so each frame has to be handed on below.
    const server = socket.connectToServer();
    socket.onMessage((frame) => {
      // A frame is a list of five, of which the fourth, the event, is skipped. Frames that aren't
      // text give an empty list, have no payload and are handed on unchanged.
      const [joined, ref, topic, , payload] = typeof frame === 'string' ? JSON.parse(frame) : [];
      if (payload?.action !== 'edit') return server.send(frame);
      const refusal = { status: 'error', response: { code: 'EDIT_TIME_EXPIRED' } };
      // The reply carries the numbers and the topic of the request, by which the client finds what
      // it answers. The correction itself never reaches the server, and the delay leaves time to
      // begin another text.
      setTimeout(() => socket.send(JSON.stringify([joined, ref, topic, 'phx_reply', refusal])), 1500);
    });
  });
  // The route applies only to sockets that are opened after it was set, so the page has to connect
  // anew.
  await page.reload();
  await open(page, 'Jonas');
  await send(page, 'See you at sevn');
  await message(page, /sevn.*sent/).waitFor();
  await choose(page, /sevn/, 'Edit');
  await field(page).fill('See you at seven');
  await press(page, 'Save');
  await field(page).fill('Something else');
  await page.getByText('Edit time limit exceeded.').waitFor();
  // An overwritten draft might come shortly after the notice. A poll would be content too early,
  // so the field is read once, after a pause.
  await page.waitForTimeout(300);
  expect(await field(page).inputValue()).toBe('Something else');
  expect(problems).toEqual([]);
});

test('a hit in a message that is higher than the window begins in sight', async () => {
  const { page, problems } = await world.enter('Mara');
  await open(page, 'Amina');
  // Together with its title the message has 61 lines, and the eight that follow it push its
  // beginning out of the window.
  const lines = Array.from({ length: 60 }, (_, at) => `and ${at} more`);
  await send(page, ['Grandmother’s recipe', ...lines].join('\n'), ...Array.from({ length: 8 }, (_, at) => `Thanks ${at}`));
  await press(page, 'Back');
  await page.getByPlaceholder('Search').fill('Grandmother');
  await page
    .getByText(/Grandmother/)
    .filter({ visible: true })
    .last()
    .click();
  // Only the upper edge is tested, with four pixels of tolerance, because the message is too high
  // to fit as a whole.
  const isSeen = () =>
    message(page, /Grandmother/).evaluate((one) => {
      const feed = one.closest('[role=feed]')?.getBoundingClientRect();
      const { top } = one.getBoundingClientRect();
      return feed && top >= feed.top - 4 && top < feed.bottom;
    });
  await expect.poll(isSeen).toBe(true);
  // Being in sight once isn't enough: what is laid out or scrolled later must not move it away
  // again.
  await page.waitForTimeout(1000);
  expect(await isSeen()).toBe(true);
  expect(problems).toEqual([]);
});

test('in a wide window what is chosen takes the place of what was open, and the others have their badges', async () => {
  const [mara, jonas] = await Promise.all([world.enter('Mara', { viewport: { width: 1100, height: 780 } }), world.enter('Jonas')]);
  const { page, problems } = mara;
  // Goes from one to the next without 'Back'. 'Sunday hike' remains open at the end, so a message
  // from Jonas counts as unread.
  for (const name of ['Jonas', 'Amina', 'Sunday hike']) {
    await open(page, name);
    await page.getByPlaceholder(`Message ${name}`).waitFor();
  }
  await open(jonas.page, 'Mara');
  await send(jonas.page, 'Are you there?');
  await page.getByRole('button', { name: /Jonas.*1 unread/ }).waitFor();
  await press(page, 'Back');
  await page.getByText('Choose one or begin a new one').waitFor();

  // So has the one that is open, while something else covers it.
  await page.getByRole('button', { name: /Jonas.*1 unread/ }).click();
  await message(jonas.page, /there.*read/).waitFor();
  await press(page, 'New message');
  await page.getByRole('heading', { name: 'New Message' }).waitFor();
  // The first message has been read by now, so the badge starts again at 1. It would show 2 if the
  // reading had been lost.
  await send(jonas.page, 'Hello?');
  await page.getByRole('button', { name: /Jonas.*1 unread/ }).waitFor();
  await press(page, 'Back');
  // Nobody presses the conversation: uncovering it has to be enough for it to count as read.
  await page.getByRole('button', { name: /Jonas.*unread/ }).waitFor({ state: 'detached' });
  expect(problems).toEqual([]);
});
