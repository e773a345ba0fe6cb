/*
 * Measures how fast texts written offline reach the other side once the line is back. Both people
 * have the chat open; Mara goes offline, writes 100 texts and returns, and the clock runs until
 * Jonas's page shows the last one.
 */
import { openWorld } from '../e2e/world';

type Figure = { name: string; value: number; unit: string; ratio?: number; budget: string; ok: boolean };

export const needsWebBuild = true;

const TEXTS = 100;
const BUDGET_MS = 5000;

/** Somebody writes in a tunnel; at its end the other side is there and looks on. */
export async function measure(): Promise<Figure[]> {
  const world = await openWorld();
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    await mara.page.getByRole('button', { name: /Jonas/ }).click();
    await jonas.page.getByRole('button', { name: /Mara/ }).click();
    const write = async (text: string) => {
      await mara.page.getByPlaceholder(/^Message /).fill(text);
      await mara.page.getByPlaceholder(/^Message /).press('Enter');
    };
    // A string name matches any part of the article's name. The full stop after the number keeps
    // "1." from matching "10." or "100.".
    const arrives = (text: string) => jonas.page.getByRole('article', { name: text }).waitFor({ timeout: 120_000 });
    // A text sent online first shows that the way between the two works before it is cut.
    await write('before the tunnel');
    await arrives('before the tunnel');
    await mara.context.setOffline(true);
    for (let n = 1; n <= TEXTS; n++) await write(`from the tunnel, ${n}.`);
    // Taken before the line is switched on, so the reconnecting counts too.
    const returned = performance.now();
    await mara.context.setOffline(false);
    await arrives(`from the tunnel, ${TEXTS}.`);
    const value = performance.now() - returned;
    const name = `${TEXTS} texts written offline: from the line's return until the other side shows them`;
    return [{ name, value, unit: 'ms', budget: `≤ ${BUDGET_MS} ms`, ok: value <= BUDGET_MS }];
  } finally {
    await world.close();
  }
}
