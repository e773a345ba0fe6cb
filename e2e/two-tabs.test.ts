import { expect, test, vi } from 'vitest';
import { Mailbox } from '../server/realtime/mailbox';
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
