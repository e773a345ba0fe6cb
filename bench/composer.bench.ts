/*
 * Measures how quickly the composer of one open conversation answers: opening the emoji panel,
 * scrolling through it, and typing into a text full of mentions. `measure` opens the panel once
 * uncounted, then seven times for the figure, and `openPanel` closes it again each time so that
 * the next run starts alike. `flyThrough` leaves the panel open, and the typing comes last. All
 * times are taken inside the page, so the commands of the test don't add to them.
 */
import type { Page } from 'playwright';
import { openWorld } from '../e2e/world';

export const needsWebBuild = true;

const RUNS = 7;
/**
 * Sorts its argument in place. Of the 7 values it is the fourth, of 21 the eleventh, and nothing
 * at all gives 0.
 */
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** From the press on the button to the frame that shows the first emojis. */
const openPanel = (page: Page) =>
  page.evaluate(async () => {
    const button = document.querySelector<HTMLElement>('button[aria-label="Emojis and GIFs"]');
    const frame = () => new Promise(requestAnimationFrame);
    const pressed = performance.now();
    button?.click();
    while (!document.querySelector('button[aria-label="😀"]')) await frame();
    // Callbacks of a frame run before it is painted. The one after the find therefore tells that
    // the emoji has been drawn.
    await frame();
    // Taken before the pauses and the closing press below, which only make the panel ready for the
    // next run.
    const took = performance.now() - pressed;
    await new Promise((done) => setTimeout(done, 400));
    button?.click();
    await new Promise((done) => setTimeout(done, 200));
    return took;
  });

/** The longest time for which the page stood still while somebody flew through all emojis. */
const flyThrough = (page: Page) =>
  page.evaluate(async () => {
    document.querySelector<HTMLElement>('button[aria-label="Emojis and GIFs"]')?.click();
    await new Promise((done) => setTimeout(done, 600));
    let list = document.querySelector('button[aria-label="😀"]')?.parentElement;
    // Climbs from the emoji to the nearest element whose content is over 100 pixels taller than
    // its box, so slight overflows on the way aren't mistaken for the list.
    while (list && list.scrollHeight <= list.clientHeight + 100) list = list.parentElement;
    if (!list) throw new Error('The emojis do not scroll.');
    // The 0 is the answer when no long task was seen; without it the maximum of nothing would be
    // -Infinity.
    const tasks: number[] = [0];
    const watch = new PerformanceObserver((seen) => tasks.push(...seen.getEntries().map(({ duration }) => duration)));
    watch.observe({ entryTypes: ['longtask'] });
    // Moves 60 pixels a frame, so 6000 pixels take 100 frames. The height is read anew in each
    // round, in case the list grows while it scrolls.
    for (let y = 0; y < list.scrollHeight; y += 60) {
      list.scrollTop = y;
      await new Promise(requestAnimationFrame);
    }
    watch.disconnect();
    return Math.max(...tasks);
  });

/** From a pressed key to the frame in which its letter stands in the field. */
async function pressKey(page: Page) {
  await page.evaluate(() => {
    const held = globalThis as { shown?: Promise<number> };
    // The promise is kept on the global object instead of being returned. The test would otherwise
    // wait for it here, before the key that settles it has been pressed.
    held.shown = new Promise((done) => {
      const pressed = () => {
        const at = performance.now();
        // A message sent from within a frame's callback is handled as a task of its own after that
        // callback, which lets the frame be drawn before the clock is read.
        requestAnimationFrame(() => {
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () => done(performance.now() - at);
          port2.postMessage(null);
        });
      };
      // Listens in the capture phase, so the clock starts before the field's own handlers run. It
      // goes after one key, and the next run adds its own.
      document.addEventListener('keydown', pressed, { capture: true, once: true });
    });
  });
  await page.keyboard.press('x');
  return page.evaluate(() => (globalThis as { shown?: Promise<number> }).shown ?? 0);
}

export async function measure() {
  const world = await openWorld();
  try {
    const { page } = await world.enter('Mara');
    await page.getByRole('button', { name: 'Jonas' }).click();
    await page.getByRole('button', { name: 'Emojis and GIFs' }).waitFor();
    await openPanel(page); // loads its code
    const opened: number[] = [];
    for (let run = 0; run < RUNS; run++) opened.push(await openPanel(page));
    const longest = await flyThrough(page);

    const field = page.getByPlaceholder(/^Message /);
    await field.fill(Array.from({ length: 10 }, (_, n) => `@[friend${n}](user-${n}) and a few words more`).join(', '));
    // The letters are typed at the end, behind all ten mentions.
    await field.press('End');
    const keys: number[] = [];
    for (let run = 0; run < 3 * RUNS; run++) keys.push(await pressKey(page));

    const [panel, key] = [middle(opened), middle(keys)];
    // Long tasks are reported from 50 ms on, so the limit for the flight is met only when none was
    // seen. A key has 17 ms, about one frame at 60 frames a second.
    return [
      { name: 'open the emojis', value: panel, unit: 'ms', budget: '100 ms', ok: panel <= 100 },
      { name: 'longest standstill while flying through all emojis', value: longest, unit: 'ms', budget: 'no long task', ok: longest < 50 },
      {
        name: 'a key pressed in a text with ten mentions, until it is drawn',
        value: key,
        unit: 'ms',
        budget: 'the next frame',
        ok: key <= 17,
      },
    ];
  } finally {
    await world.close();
  }
}
