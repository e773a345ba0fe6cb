import type { Page } from 'playwright';
import { openWorld } from '../e2e/world';

type Figure = { name: string; value: number; unit: string; ratio?: number; budget: string; ok: boolean };

export const needsWebBuild = true;

const TEXTS = 25;
const UNREAD = 500;
const VISITS = 5;
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** The time of the frame that shows the text; pages of one browser share the clock. */
const shown = (page: Page, text: string) =>
  page.evaluate(
    (words) =>
      new Promise<number>((done) => {
        const look = () => {
          if (document.querySelector(`[role=article][aria-label*="${words}"]`)) done(performance.timeOrigin + performance.now());
          else requestAnimationFrame(look);
        };
        look();
      }),
    text,
  );

/** Presses "Send" in the page itself, so that the way of the test's own command doesn't count. */
const send = (page: Page) =>
  page.evaluate(() => {
    const at = performance.timeOrigin + performance.now();
    document.querySelector<HTMLElement>('[aria-label="Send"]')?.click();
    return at;
  });

async function write(page: Page, text: string) {
  await page.getByPlaceholder(/^Message /).fill(text);
  return send(page);
}

export async function measure(): Promise<Figure[]> {
  const world = await openWorld();
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    await mara.page.getByRole('button', { name: /Jonas/ }).click();
    await jonas.page.getByRole('button', { name: /Mara/ }).click();
    const own: number[] = [];
    const other: number[] = [];
    for (let n = 0; n < TEXTS; n++) {
      const text = `text ${n} of the way`;
      const seen = [shown(mara.page, text), shown(jonas.page, text)] as const;
      const sent = await write(mara.page, text);
      const [here, there] = await Promise.all(seen);
      // The first ones still set the sessions up.
      if (n < 5) continue;
      own.push(here - sent);
      other.push(there - sent);
    }

    await jonas.page.addInitScript(() => {
      const tasks: number[] = [];
      Object.assign(globalThis, { tasks });
      new PerformanceObserver((list) => tasks.push(...list.getEntries().map(({ duration }) => duration))).observe({
        entryTypes: ['longtask'],
      });
    });
    // Jonas closes the app; five hundred texts wait for him when he is back. One pause of the machine itself is no fault of the app.
    const longest: number[] = [];
    for (let visit = 0; visit < VISITS; visit++) {
      const last = `unread ${visit} ${UNREAD - 1}.`;
      await jonas.page.goto('about:blank');
      for (let n = 0; n < UNREAD; n++) await write(mara.page, `unread ${visit} ${n}.`);
      await mara.page.waitForFunction(() => !document.querySelector('[role=article][aria-label$="sending"]'), undefined, {
        timeout: 120_000,
      });
      await jonas.page.goto(world.address);
      await jonas.page.getByRole('button', { name: /Mara/ }).waitFor();
      // Starting the app is another matter than reading.
      await jonas.page.evaluate(() => void (globalThis as unknown as { tasks: number[] }).tasks.splice(0));
      await jonas.page.getByRole('button', { name: new RegExp(`Mara.*${last}`) }).waitFor({ timeout: 120_000 });
      // A finger stays for a moment, in which the app already gets ready.
      await jonas.page.getByRole('button', { name: /Mara/ }).click({ delay: 60 });
      await shown(jonas.page, last);
      longest.push(Math.max(0, ...(await jonas.page.evaluate(() => (globalThis as unknown as { tasks: number[] }).tasks))));
    }

    const row = (name: string, value: number, budget: number): Figure => ({
      name,
      value,
      unit: 'ms',
      budget: `≤ ${budget} ms`,
      ok: value <= budget,
    });
    return [
      row('from "Send" until the text is drawn', middle(own), 34),
      row('from "Send" until another browser shows it', middle(other), 150),
      row(`${UNREAD} unread messages opened and shown: longest task`, middle(longest), 50),
    ];
  } finally {
    await world.close();
  }
}
