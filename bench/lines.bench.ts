import { openWorld } from '../e2e/world';
import { slowLine } from './slow-line';

export const needsWebBuild = true;

const LINE = { bitsPerSecond: 5_000_000, roundTripMs: 150 };
const TEXTS = 20;
const IN_TUNNEL = 30;

/** People write fast, on a line that takes its time, to one person and to a group of three. */
export async function measure() {
  const lines: Awaited<ReturnType<typeof slowLine>>[] = [];
  const reachedBy = async (url: string) => {
    const line = await slowLine(Number(new URL(url).port), LINE);
    lines.push(line);
    return `http://127.0.0.1:${line.port}`;
  };
  const world = await openWorld({ reachedBy });
  const rows = [];
  try {
    const people = await Promise.all(['Mara', 'Jonas', 'Amina'].map((name) => world.enter(name)));
    const [mara, ...others] = people;
    if (!mara) throw new Error('Nobody came.');
    for (const [chat, readers] of [
      ['Jonas', others.slice(0, 1)],
      ['Sunday hike', others],
    ] as const) {
      await mara.page.goto(world.address);
      await mara.page.getByRole('button', { name: new RegExp(chat) }).click();
      for (const { page } of readers) {
        await page.goto(world.address);
        await page
          .getByRole('button', { name: chat === 'Jonas' ? /Mara/ : new RegExp(chat) })
          .first()
          .click();
      }
      const field = mara.page.getByPlaceholder(/^Message /);
      const write = async (text: string) => {
        await field.fill(text);
        await field.press('Enter');
      };
      const haveRead = (text: string) =>
        Promise.all(readers.map(({ page }) => page.getByRole('article', { name: text }).waitFor({ timeout: 120_000 })));
      await write('the first');
      await haveRead('the first');
      const start = performance.now();
      for (let n = 1; n <= TEXTS; n++) await write(`text ${n} of all.`);
      await haveRead(`text ${TEXTS} of all.`);
      const taken = performance.now() - start;
      const to = readers.length > 1 ? 'a group of three' : 'one person';
      rows.push({
        name: `${TEXTS} texts to ${to} on a line of ${LINE.roundTripMs} ms, until the others have them all`,
        ...{ value: taken, unit: 'ms', budget: '3 s', ok: taken <= 3000 },
      });
      if (readers.length === 1) continue;
      await mara.context.setOffline(true);
      for (let n = 1; n <= IN_TUNNEL; n++) await write(`from the tunnel, ${n}.`);
      const returned = performance.now();
      await mara.context.setOffline(false);
      await haveRead(`from the tunnel, ${IN_TUNNEL}.`);
      const value = performance.now() - returned;
      rows.push({ name: `${IN_TUNNEL} texts out of a tunnel, to a group`, value, unit: 'ms', budget: '5 s', ok: value <= 5000 });
    }
    return rows;
  } finally {
    await world.close();
    for (const line of lines) line.close();
  }
}
