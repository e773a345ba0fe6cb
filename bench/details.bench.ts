/*
 * Measures in a browser how fast the details of a group with 1,000 members open, and how many
 * member rows are drawn again when a friend comes online or leaves. `gather` writes the group into
 * the page's database, `openDetails` times one opening from within the page, and `drawnMembers`
 * compares the rows with those at its previous call. The last opening isn't followed by a step
 * back, since the second part needs the details on the screen.
 */
import type { Page } from 'playwright';
import { openWorld } from '../e2e/world';
import { type Batches, inDatabase } from './inside-page';

type Figure = { name: string; value: number; unit: string; ratio?: number; budget: string; ok: boolean };

export const needsWebBuild = true;

const MEMBERS = 1000;
const RUNS = 15;
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** A group that the person owns, with a friend among its members. */
async function gather(database: Batches, { me, friend, count }: { me: string; friend: string; count: number }) {
  const put = (table: string, rows: [string, object][]) =>
    database.executeBatch(
      `INSERT OR REPLACE INTO ${table}(id, data) VALUES (?, ?)`,
      rows.map(([id, row]) => [id, JSON.stringify(row)]),
    );
  const now = new Date().toISOString();
  const times = { created_at: now, updated_at: now };
  // The two named people are part of `count`, so 1,000 leaves 998 made-up members. Index 0 is
  // `me`, who gets the owner's role below, and index 1 is the friend, whose alias later finds the
  // row.
  const people = [me, friend, ...Array.from({ length: count - 2 }, (_, n) => `member-${n}`)];
  await put('ps_data__conversation_roles', [['r-owner', { conversation_id: 'crowd', name: 'Owner', ...times }]]);
  await put(
    'ps_data__conversation_participants',
    people.map((user, n) => [
      `p-${user}`,
      {
        conversation_id: 'crowd',
        user_id: user,
        user_alias: n === 1 ? 'Jonas' : `Member ${n}`,
        status: 'active',
        role_id: n ? null : 'r-owner',
        ...times,
      },
    ]),
  );
  // Written last, so the role and the members are there by the time the conversation can be
  // tapped.
  await put('ps_data__conversations', [['crowd', { type: 'group', name: 'Crowd', ...times }]]);
}

/** From the tap on the conversation's name to the frame that shows its details with the first members. */
async function openDetails(page: Page) {
  // Not awaited yet: the promise settles only after the tap, so waiting here would keep the click
  // below from happening.
  const shown = page.evaluate<number>(
    () =>
      new Promise((done, failed) => {
        let tapped = 0;
        // Looks once a frame until at least two rows exist, then waits for the next frame, so that
        // drawing them is counted. After 20 seconds it fails instead of looking on.
        const look = () => {
          if (document.querySelectorAll('[aria-label=Members] [role=listitem]').length > 1)
            requestAnimationFrame(() => done(performance.now() - tapped));
          else if (performance.now() - tapped > 20_000) failed(new Error('The details did not open.'));
          else requestAnimationFrame(look);
        };
        const tap = () => {
          tapped = performance.now();
          look();
        };
        // In the capture phase on the document the clock starts before the handlers further down
        // run, so their work counts. `once` leaves no listener behind for the next run.
        document.addEventListener('click', tap, { capture: true, once: true });
      }),
  );
  // The 60 ms between press and release aren't measured, as `click` fires on release.
  await page.getByRole('heading', { name: 'Crowd' }).click({ delay: 60 });
  return shown;
}

/** Notes the members' rows. The answer says how many of them React has given new properties since. */
const drawnMembers = (page: Page) =>
  page.evaluate(() => {
    const held = globalThis as { before?: Map<Element, unknown> };
    const rows = [...document.querySelectorAll('[aria-label=Members] [role=listitem]')];
    // React keeps the current properties of an element on the node itself, under a key with this
    // prefix. A new rendering brings a new object, so comparing identity is enough.
    const propsOf = (row: Element) => Object.entries(row).find(([key]) => key.startsWith('__reactProps'))?.[1];
    const drawn = rows.filter((row) => held.before?.get(row) !== propsOf(row)).length;
    held.before = new Map(rows.map((row) => [row, propsOf(row)]));
    return drawn;
  });

/** The details of a large group in the exported web build. */
export async function measure(): Promise<Figure[]> {
  const world = await openWorld();
  try {
    const idOf = (name: string) => world.server.people.find(({ alias }) => alias === name)?.id ?? '';
    const { page } = await world.enter('Mara');
    await page.getByText('Sunday hike').waitFor();
    await inDatabase(page, gather, { me: idOf('Mara'), friend: idOf('Jonas'), count: MEMBERS });
    await page.getByText('Crowd', { exact: true }).click();

    const opened: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      await page.getByPlaceholder('Message Crowd').waitFor();
      await page.waitForTimeout(500);
      opened.push(await openDetails(page));
      if (run < RUNS - 1) await page.getByRole('button', { name: 'Back' }).last().click();
    }

    const friend = page.getByRole('listitem').filter({ hasText: 'Jonas' });
    await page.waitForTimeout(1000);
    // Nothing was noted before, so this call would report each row as drawn. It is made for its
    // note alone, and its answer is dropped.
    await drawnMembers(page);
    const { context } = await world.enter('Jonas');
    await friend.getByLabel('Online').waitFor();
    const drawn = [await drawnMembers(page)];
    await context.close();
    await friend.getByLabel('Offline').waitFor();
    drawn.push(await drawnMembers(page));
    const first = middle(opened);
    // The larger of coming and going. `ok` asks for exactly 1, so a 0, where no row was seen to
    // change, fails too.
    const most = Math.max(...drawn);
    return [
      {
        name: 'the details of a group of 1,000, from the tap to its first members',
        value: first,
        unit: 'ms',
        budget: '< 100 ms',
        ok: first < 100,
      },
      { name: 'members drawn when one of them comes or goes, at most', value: most, unit: 'rows', budget: '1', ok: most === 1 },
    ];
  } finally {
    await world.close();
  }
}
