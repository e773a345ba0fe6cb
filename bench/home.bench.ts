/*
 * Measures in a browser how fast the list of chats shows a new message, how many rows that
 * redraws, how soon the list stands after a reload, and what much other data costs. Rows are
 * written straight into the page's database through inDatabase(), and the page is watched until
 * they show. measure() uses one world with 1,000 chats for the first figures; besideOthers() opens
 * a fresh one for each kind of other data. receive() and fillGroups() run inside the page, so they
 * carry their own helpers.
 */
import type { Page } from 'playwright';
import { openWorld } from '../e2e/world';
import { type Batches, inDatabase } from './inside-page';
import { fillChats } from './many-chats';

type Figure = { name: string; value: number; unit: string; ratio?: number; budget: string; ok: boolean };

export const needsWebBuild = true;

const CONVERSATIONS = 1000;
const RUNS = 15;
/**
 * Sorts the given array in place. For 15 runs it takes the eighth value, so a single slow run
 * doesn't count; without values it gives 0.
 */
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** One new message, from its rows to the picture. A row counts as drawn when React has given it new properties. */
async function receive(database: Batches, { n, text }: { n: number; text: string }) {
  const list = () => [...document.querySelectorAll('[role=button]')].filter((row) => row.textContent?.includes('Chat '));
  // React keeps an element's current properties on the element, under a key with a random ending.
  // Drawing the row again puts a new object there, so comparing identity is enough.
  const propsOf = (row: Element) => Object.entries(row).find(([key]) => key.startsWith('__reactProps'))?.[1];
  const before = new Map(list().map((row) => [row, propsOf(row)]));
  const now = new Date().toISOString();
  const message = { conversation_id: `c${n}`, type: 'text', content: text, sender_id: `a${n}`, created_at: now, updated_at: now };
  const conversation = { type: 'group', name: `Chat ${n}`, last_message_id: text, created_at: now, updated_at: now };
  const put = (table: string, id: string, row: object) =>
    database.executeBatch(`INSERT OR REPLACE INTO ${table}(id, data) VALUES (?, ?)`, [[id, JSON.stringify(row)]]);
  // The message goes first, because the conversation names it as its last one.
  await put('ps_data_local__messages', text, message);
  await put('ps_data__conversations', `c${n}`, conversation);
  // Both writes are done by now, so their own time isn't in the figure.
  const start = performance.now();
  while (!list()[0]?.textContent?.includes(text)) {
    if (performance.now() - start > 10_000) throw new Error('The message was not shown.');
    await new Promise(requestAnimationFrame);
  }
  const ms = performance.now() - start;
  // Leaves time for drawings that come later. A row that wasn't there before has no noted
  // properties and counts as drawn too.
  await new Promise((done) => setTimeout(done, 400));
  return { ms, drawn: list().filter((row) => before.get(row) !== propsOf(row)).length };
}

/** Groups with a thousand members each, which the person is in. */
async function fillGroups(database: Batches, { me, count }: { me: string; count: number }) {
  // With dates from 1970 the groups are older than the chats; receive() needs its chat at the top
  // of the list.
  const now = new Date(0).toISOString();
  const numbers = Array.from({ length: 1000 }, (_, n) => n);
  const put = (table: string, rows: [string, object][]) =>
    database.executeBatch(
      `INSERT OR REPLACE INTO ${table}(id, data) VALUES (?, ?)`,
      rows.map(([id, row]) => [id, JSON.stringify(row)]),
    );
  for (let group = 0; group < count; group++) {
    const member = { conversation_id: `g${group}`, status: 'active', joined_at: now, created_at: now, updated_at: now };
    // Number 0 is the person, so a group has 1,000 members with them, and 100 groups make 100,000
    // rows in batches of 1,000.
    await put(
      'ps_data__conversation_participants',
      numbers.map((n) => [`g${group}-${n}`, { ...member, user_id: n ? `u${n}` : me, user_alias: `Member ${n}` }]),
    );
    await put('ps_data__conversations', [[`g${group}`, { type: 'group', name: `Club ${group}`, created_at: now, updated_at: now }]]);
  }
}

/** How long a new message takes to be drawn on a device that has much else. */
async function besideOthers(fill: (page: Page, me: string) => Promise<unknown>) {
  const world = await openWorld();
  try {
    const { page } = await world.enter('Mara');
    const devtools = await page.context().newCDPSession(page);
    const held = async () => {
      // Garbage would count as memory held, and one round may leave things that only the next can
      // free.
      for (let n = 0; n < 3; n++) await devtools.send('HeapProfiler.collectGarbage');
      return (await devtools.send('Runtime.getHeapUsage')).usedSize / 1e6;
    };
    const me = world.server.people.find(({ alias }) => alias === 'Mara')?.id ?? '';
    // Chat 5 has to exist for receive(). The ten chats are already in the first heap figure, so
    // they don't count towards the memory of the rest.
    await inDatabase(page, fillChats, { me, count: 10 });
    await page.getByText('Chat 0', { exact: true }).waitFor();
    const before = await held();
    await fill(page, me);
    await page.waitForTimeout(3000);
    const runs: number[] = [];
    for (let n = 0; n < RUNS; n++) runs.push((await inDatabase(page, receive, { n: 5, text: `News${n}` })).ms);
    return { shown: middle(runs), memory: (await held()) - before };
  } finally {
    await world.close();
  }
}

/** Notes when the screen's frame is first seen, and when its first conversation is. */
const watchOpening = `
  globalThis.opening = {};
  const look = () => {
    const text = document.body?.innerText ?? '';
    if (text.includes('Messages')) opening.screen ??= performance.now();
    if (text.includes('Chat 5')) opening.list ??= performance.now();
    else requestAnimationFrame(look);
  };
  look();
`;

/** The list of chats in the exported web build. */
export async function measure(): Promise<Figure[]> {
  const world = await openWorld();
  try {
    const [person] = world.server.people;
    const { page } = await world.enter('Mara');
    await page.getByText('Sunday hike').waitFor();
    await inDatabase(page, fillChats, { me: person?.id ?? '', count: CONVERSATIONS });
    await page.getByText('Chat 0', { exact: true }).waitFor();
    await page.waitForTimeout(1000);

    const runs: Awaited<ReturnType<typeof receive>>[] = [];
    for (let n = 0; n < RUNS; n++) runs.push(await inDatabase(page, receive, { n: 5, text: `News${n}` }));
    const shown = middle(runs.map(({ ms }) => ms));
    // The worst run counts here, not the middle one: a single needless row already breaks the
    // budget.
    const drawn = Math.max(...runs.map((run) => run.drawn));

    await page.waitForTimeout(1500);
    // Runs anew at each reload, before the page's own scripts, so every start gets an empty
    // opening object.
    await page.addInitScript(watchOpening);
    const waits: number[] = [];
    for (let n = 0; n < 5; n++) {
      await page.reload();
      await page.getByText('Chat 5', { exact: true }).waitFor();
      waits.push(await page.evaluate<number>('opening.list - opening.screen'));
    }
    const opened = middle(waits);
    const groups = await besideOthers((page, me) => inDatabase(page, fillGroups, { me, count: 100 }));
    const chats = await besideOthers((page, me) => inDatabase(page, fillChats, { me, count: 5000 }));
    return [
      { name: 'rows drawn by one new message in 1,000 chats, at most', value: drawn, unit: 'rows', budget: '1', ok: drawn === 1 },
      {
        name: 'one new message in 1,000 chats, from its rows to the picture',
        value: shown,
        unit: 'ms',
        budget: '< 100 ms',
        ok: shown < 100,
      },
      {
        name: 'one new message beside 100 groups of 1,000',
        value: groups.shown,
        unit: 'ms',
        budget: '60 ms',
        ok: groups.shown <= 60,
      },
      { name: '… what they take in memory', value: groups.memory, unit: 'MB', budget: '40 MB', ok: groups.memory <= 40 },
      { name: 'one new message beside 5,000 chats', value: chats.shown, unit: 'ms', budget: '60 ms', ok: chats.shown <= 60 },
      { name: '1,000 chats after a start, from the empty screen on', value: opened, unit: 'ms', budget: '< 100 ms', ok: opened < 100 },
    ];
  } finally {
    await world.close();
  }
}
