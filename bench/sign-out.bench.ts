import { openWorld } from '../e2e/world';
import { inDatabase } from './inside-page';
import { befriend, fill } from './old-friends';

export const needsWebBuild = true;

const MESSAGES = 100_000;
const SLICE = 10_000;
const BUDGET_S = 1;

/** Notes how long it takes from the press until the sign-in screen stands and nothing is left that a sign-in would wait for. */
const watch = `
  addEventListener('click', () => {
    const pressed = performance.now();
    const look = () => {
      const isFree = document.querySelector('[data-testid=try-demo-button]') && !localStorage.getItem('mivra-owed-clearing');
      if (isFree) globalThis.waited = performance.now() - pressed;
      else setTimeout(look, 5);
    };
    look();
  }, { capture: true, once: true });
`;

/** Somebody with the messages of years signs out, and the next person wants to come in. */
export async function measure() {
  const world = await openWorld();
  try {
    const me = world.server.people.find(({ alias }) => alias === 'Mara')?.id ?? '';
    const { page } = await world.enter('Mara');
    for (let first = 0; first < MESSAGES; first += SLICE) await inDatabase(page, fill, { me, first, count: SLICE });
    await inDatabase(page, befriend, { me, last: `m${String(MESSAGES - 1).padStart(6, '0')}` });
    await page.getByRole('tab', { name: 'You' }).click();
    await page.getByRole('button', { name: 'Settings' }).click();
    await page.waitForTimeout(5000);
    await page.getByRole('button', { name: 'Logout' }).click();
    await page.evaluate(watch);
    await page.getByRole('alertdialog').getByRole('button', { name: 'Logout' }).click();
    await page.waitForFunction('globalThis.waited', undefined, { timeout: 120_000 });
    const value = (await page.evaluate<number>('globalThis.waited')) / 1000;
    const name = 'sign out with 100,000 messages, until somebody can sign in';
    return [{ name, value, unit: 's', budget: `${BUDGET_S} s`, ok: value <= BUDGET_S }];
  } finally {
    await world.close();
  }
}
