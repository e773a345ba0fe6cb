import type { Page } from 'playwright';
import { expect, test, vi } from 'vitest';
import { Mailbox } from '../server/realtime/mailbox';
import { attach } from './attach';
import { makePhoto } from './made-files';
import { open, read, write } from './talk';
import { openWorld } from './world';

const COUNT = 50;
const WAIT = { timeout: 120_000 };
const numbered = (word: string) => Array.from({ length: COUNT }, (_, n) => `${word} ${n + 1}`);
test('two tabs of one person show every message at once, and nobody is asked for one again', async () => {
  const sent = vi.spyOn(Mailbox.prototype, 'send');
  const world = await openWorld();
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    const second = await jonas.context.newPage();
    await second.goto(world.address);
    const tabs = [jonas.page, second];
    // High enough for all of them.
    for (const tab of tabs) await tab.setViewportSize({ width: 390, height: 5000 });

    for (const [chat, theirs, word] of [
      ['Jonas', 'Mara', 'direct'],
      ['Sunday hike', 'Sunday hike', 'group'],
    ] as const) {
      await open(mara.page, chat);
      for (const tab of tabs) await open(tab, theirs);
      await write(mara.page, ...numbered(word));
      for (const tab of tabs) await expect.poll(() => read(tab, word), WAIT).toEqual(numbered(word));
      // What is written in one of them is in the other as well.
      await write(second, `${word} ${COUNT + 1}`);
      await expect.poll(() => read(jonas.page, word)).toEqual([...numbered(word), `${word} ${COUNT + 1}`]);
      for (const page of [mara.page, ...tabs]) await page.getByRole('button', { name: 'Back' }).last().click();
    }
    const events = sent.mock.calls.flatMap(([letters]) => letters.map(({ event }) => event));
    expect(events.filter((event) => event.startsWith('request_'))).toEqual([]);
  } finally {
    await world.close();
    sent.mockRestore();
  }
}, 300_000);

test('what was sent in a window whose line is gone leaves from the other one as soon as that window is closed', async () => {
  const world = await openWorld();
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    const message = (page: Page, words: string | RegExp) => page.getByRole('article', { name: words }).last();
    await open(mara.page, 'Jonas');
    await open(jonas.page, 'Mara');
    await write(jonas.page, 'I bring the tnet', 'And my ex');
    await message(mara.page, 'my ex').waitFor();

    const closing = await jonas.context.newPage();
    let isGone = false;
    await closing.routeWebSocket(/\/socket\/websocket/, (page) => {
      const server = page.connectToServer();
      page.onMessage((sent) => isGone || server.send(sent));
    });
    await closing.goto(jonas.page.url());
    const choose = async (words: string, name: string) => {
      await message(closing, words).click({ button: 'right' });
      await closing.getByRole('menuitem', { name, exact: true }).click();
    };
    await message(closing, 'my ex').waitFor();
    isGone = true;
    await choose('my ex', 'Delete');
    await closing.getByRole('button', { name: 'Delete for everyone' }).click();
    await choose('tnet', 'Edit');
    await closing.getByPlaceholder('Message Mara').fill('I bring the tent');
    await closing.keyboard.press('Enter');
    await message(closing, /the tent/).waitFor();
    await write(closing, 'We sleep by the lake');
    await attach(closing, 'Select Photos & Videos', [await makePhoto(closing, 7)]);
    await closing.getByRole('button', { name: 'Send', exact: true }).click();
    await message(jonas.page, /photo/i).waitFor();
    expect(await message(mara.page, 'by the lake').count()).toBe(0);

    await closing.close();
    for (const words of [/the tent.*edited/, 'by the lake', /photo/i]) await message(mara.page, words).waitFor({ timeout: 10_000 });
    await expect.poll(() => message(mara.page, 'my ex').count()).toBe(0);
  } finally {
    await world.close();
  }
}, 120_000);

test('a window goes on with what is being written when the thread ends that all of them share', async () => {
  const world = await openWorld();
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    const second = await jonas.context.newPage();
    await second.goto(world.address);
    await open(mara.page, 'Jonas');
    for (const tab of [jonas.page, second]) await open(tab, 'Mara');
    await attach(second, 'Select Photos & Videos', [await makePhoto(second, 6)]);
    await write(second, 'The hut', 'We start at nine', 'word 1');
    await expect.poll(() => read(mara.page, 'word')).toEqual(['word 1']);
    await second.getByRole('article', { name: /at nine/ }).click({ button: 'right' });
    await second.getByRole('menuitem', { name: 'Reply', exact: true }).click();
    await attach(second, 'Select Photos & Videos', [await makePhoto(second, 7)]);
    await second.getByPlaceholder('Message Mara').fill('Is it far?');
    await attach(jonas.page, 'Select Photos & Videos', [await makePhoto(jonas.page, 8)]);
    await jonas.page.getByPlaceholder('Message Mara').fill('The way up');

    const devtools = await world.browser.newBrowserCDPSession();
    const { targetInfos } = await devtools.send('Target.getTargets');
    const context = (await (await jonas.context.newCDPSession(second)).send('Target.getTargetInfo')).targetInfo.browserContextId;
    const threads = targetInfos.filter(({ type, browserContextId }) => type === 'shared_worker' && browserContextId === context);
    expect(threads.length).toBe(1);
    for (const { targetId } of threads) await devtools.send('Target.closeTarget', { targetId });

    await write(mara.page, 'word 2');
    for (const tab of [jonas.page, second]) await expect.poll(() => read(tab, 'word')).toEqual(['word 1', 'word 2']);
    expect(await second.getByPlaceholder('Message Mara').inputValue()).toBe('Is it far?');
    // By then whichever came back first would have tidied up.
    await second.waitForTimeout(5000);
    for (const tab of [second, jonas.page]) await tab.getByPlaceholder('Message Mara').press('Enter');
    for (const { page } of [mara, jonas]) {
      const sent = (words: RegExp) => page.getByRole('article', { name: words });
      for (const words of [/Is it far/, /The way up/]) await sent(words).getByRole('button', { name: /photo/i }).waitFor();
      await sent(/Is it far/)
        .getByText('We start at nine')
        .waitFor();
    }
  } finally {
    await world.close();
  }
}, 120_000);
