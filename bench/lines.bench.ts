/*
 * Measures how long texts take to reach others over a slow line. countRoundTrips() does it without
 * a browser, with three devices in this process and an exaggerated delay, and turns the time into
 * round trips. measure() then sends series of texts between browsers, first to one person and then
 * to a group, where the writer also goes offline once. The slow lines stand between the clients
 * and the server, and measure() closes its own after the world that uses them.
 */
import { createConversation } from '@/api/requests/conversations-api';
import { settings } from '@/platform/basics/settings';
import { openWorld } from '../e2e/world';
import { startServer } from '../server/start';
import { chattingDevice } from '../test/chatting-device';
import { slowLine } from './slow-line';

export const needsWebBuild = true;

const LINE = { bitsPerSecond: 5_000_000, roundTripMs: 150 };
const TEXTS = 20;
const IN_TUNNEL = 30;
/** On such a line hardly anything but the answers counts, however busy the machine is. */
const LONG_MS = 2000;

/** How many answers a text to a group of three waits for, one after the other, until the others have it. Nobody needs a screen for that. */
async function countRoundTrips() {
  const server = await startServer();
  // A copy, because its delay is changed while the line is in use and LINE also serves measure().
  // The preparations run without delay.
  const line = { ...LINE, roundTripMs: 0 };
  const entrance = await slowLine(server.port, line);
  settings.serverUrl = `http://127.0.0.1:${entrance.port}`;
  const people = [];
  for (const name of ['mara', 'jonas', 'amina']) people.push(await chattingDevice(server, `${name}@mivra.example`, name));
  const [mara, ...others] = people;
  if (!mara) throw new Error('Nobody came.');
  for (const person of people) person.goOnline();
  const participants = others.map(({ userId }) => userId);
  const { id } = await mara.on(() => createConversation({ type: 'group', name: 'Choir', participants }));
  // Looks every 5 ms without a limit, so what it waits for has to come. Against a round trip of
  // 2,000 ms the step hardly shows.
  const has = async (isTrue: () => unknown) => {
    while (!(await isTrue())) await new Promise((done) => setTimeout(done, 5));
  };
  // A device without this conversation in its store gives undefined here and counts as not having
  // the text yet.
  const haveRead = (text: string) =>
    has(() => others.every(({ store }) => store.getState().messages[id]?.some(({ content }) => content === text)));
  for (const person of people) {
    await has(() => person.device.conversations.getConversation(id));
    person.openConversation(id);
  }
  // Two texts go ahead, so that work done once for a new chat isn't counted.
  for (const text of ['one', 'two']) {
    void mara.say(id, text);
    await haveRead(text);
  }
  line.roundTripMs = LONG_MS;
  const start = performance.now();
  void mara.say(id, 'three');
  await haveRead('three');
  // An arrival after 4,200 ms gives 2.1; the budget of 2.5 allows 5,000 ms.
  const value = (performance.now() - start) / LONG_MS;
  line.roundTripMs = 0;
  for (const person of people) await person.close();
  await server.close();
  entrance.close();
  // Who is there and with which keys; then the text with its own key. The rest is for what the machine does.
  return { name: 'a text to a group of three, until the others have it', value, unit: 'round trips', budget: '2.5', ok: value <= 2.5 };
}

/** People write fast, on a line that takes its time, to one person and to a group of three. */
export async function measure() {
  const lines: Awaited<ReturnType<typeof slowLine>>[] = [];
  const reachedBy = async (url: string) => {
    const entrance = await slowLine(Number(new URL(url).port), LINE);
    lines.push(entrance);
    return `http://127.0.0.1:${entrance.port}`;
  };
  // What the devices tell meanwhile would stand among the figures.
  const { log, info, warn } = console;
  Object.assign(console, { log() {}, info() {}, warn() {} });
  // The console comes back even when the count fails.
  const roundTrips = await countRoundTrips().finally(() => Object.assign(console, { log, info, warn }));
  const world = await openWorld({ reachedBy });
  const rows = [roundTrips];
  try {
    const people = await Promise.all(['Mara', 'Jonas', 'Amina'].map((name) => world.enter(name)));
    const [mara, ...others] = people;
    if (!mara) throw new Error('Nobody came.');
    for (const [chat, readers] of [
      ['Jonas', others.slice(0, 1)],
      ['Sunday hike', others],
    ] as const) {
      // Starting from the address leaves the chat of the round before.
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
      // Two minutes are far beyond the budgets, so a slow delivery gives a bad figure and not an
      // error.
      const haveRead = (text: string) =>
        Promise.all(readers.map(({ page }) => page.getByRole('article', { name: text }).waitFor({ timeout: 120_000 })));
      await write('the first');
      await haveRead('the first');
      const start = performance.now();
      for (let n = 1; n <= TEXTS; n++) await write(`text ${n} of all.`);
      // Only the last text is looked for; it stands for all of them as long as they arrive in
      // order.
      await haveRead(`text ${TEXTS} of all.`);
      const taken = performance.now() - start;
      const to = readers.length > 1 ? 'a group of three' : 'one person';
      rows.push({
        name: `${TEXTS} texts to ${to} on a line of ${LINE.roundTripMs} ms, until the others have them all`,
        ...{ value: taken, unit: 'ms', budget: '3 s', ok: taken <= 3000 },
      });
      // The chat with one person ends here; the tunnel is measured with the group alone.
      if (readers.length === 1) continue;
      await mara.context.setOffline(true);
      for (let n = 1; n <= IN_TUNNEL; n++) await write(`from the tunnel, ${n}.`);
      // Taken before the line returns, so that reconnecting counts.
      const returned = performance.now();
      await mara.context.setOffline(false);
      await haveRead(`from the tunnel, ${IN_TUNNEL}.`);
      const value = performance.now() - returned;
      rows.push({ name: `${IN_TUNNEL} texts out of a tunnel, to a group`, value, unit: 'ms', budget: '5 s', ok: value <= 5000 });
    }
    return rows;
  } finally {
    await world.close();
    for (const entrance of lines) entrance.close();
  }
}
