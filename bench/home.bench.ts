import { openWorld } from '../e2e/world';
import { type Batches, inDatabase } from './inside-page';
import { fillChats } from './many-chats';

type Figure = { name: string; value: number; unit: string; ratio?: number; budget: string; ok: boolean };

export const needsWebBuild = true;

const CONVERSATIONS = 1000;
const RUNS = 15;
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** One new message, from its rows to the picture. A row counts as drawn when React has given it new properties. */
async function receive(database: Batches, { n, text }: { n: number; text: string }) {
  const list = () => [...document.querySelectorAll('[role=button]')].filter((row) => row.textContent?.includes('Chat '));
  const propsOf = (row: Element) => Object.entries(row).find(([key]) => key.startsWith('__reactProps'))?.[1];
  const before = new Map(list().map((row) => [row, propsOf(row)]));
  const now = new Date().toISOString();
  const message = { conversation_id: `c${n}`, type: 'text', content: text, sender_id: `a${n}`, created_at: now, updated_at: now };
  const conversation = { type: 'group', name: `Chat ${n}`, last_message_id: text, created_at: now, updated_at: now };
  const put = (table: string, id: string, row: object) =>
    database.executeBatch(`INSERT OR REPLACE INTO ${table}(id, data) VALUES (?, ?)`, [[id, JSON.stringify(row)]]);
  await put('ps_data_local__messages', text, message);
  await put('ps_data__conversations', `c${n}`, conversation);
  const start = performance.now();
  while (!list()[0]?.textContent?.includes(text)) {
    if (performance.now() - start > 10_000) throw new Error('The message was not shown.');
    await new Promise(requestAnimationFrame);
  }
  const ms = performance.now() - start;
  await new Promise((done) => setTimeout(done, 400));
  return { ms, drawn: list().filter((row) => before.get(row) !== propsOf(row)).length };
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
    const drawn = Math.max(...runs.map((run) => run.drawn));

    await page.waitForTimeout(1500);
    await page.addInitScript(watchOpening);
    const waits: number[] = [];
    for (let n = 0; n < 5; n++) {
      await page.reload();
      await page.getByText('Chat 5', { exact: true }).waitFor();
      waits.push(await page.evaluate<number>('opening.list - opening.screen'));
    }
    const opened = middle(waits);
    return [
      { name: 'rows drawn by one new message in 1,000 chats, at most', value: drawn, unit: 'rows', budget: '1', ok: drawn === 1 },
      {
        name: 'one new message in 1,000 chats, from its rows to the picture',
        value: shown,
        unit: 'ms',
        budget: '< 100 ms',
        ok: shown < 100,
      },
      { name: '1,000 chats after a start, from the empty screen on', value: opened, unit: 'ms', budget: '< 100 ms', ok: opened < 100 },
    ];
  } finally {
    await world.close();
  }
}
