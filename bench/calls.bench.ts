/*
 * Measures voice calls between two real browsers: the time to the first sound, the way back to the
 * list after hanging up, the return after a lost line, and the script's share of the time. Both
 * pages get a script that sends a steady tone instead of the microphone and collects the audio
 * tracks of their connections, so that `hear` can tell when the other side comes through.
 * `measure` first makes five short calls, then one that stays open while the line is cut three
 * times. Moments are clock times of one machine, so those taken in a page and in the test can be
 * subtracted.
 */
import type { Page } from 'playwright';
import { openWorld, type Person } from '../e2e/world';
import { inDatabase } from './inside-page';
import { fillChats } from './many-chats';
import { soundLine } from './sound-line';

type Figure = { name: string; value: number; unit: string; budget: string; ok: boolean };

export const needsWebBuild = true;

const RUNS = 5;
const TALK_MS = 10_000;
const LASTS_MS = 35_000;
/** what each side sends before its voice, while keys are exchanged */
const SILENT_MS = 1500;
/**
 * Sorts the given array in place and takes the upper middle: 9, 2, 5 gives 5, and of four values
 * it is the third. An empty array gives 0.
 */
const middle = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;

/** Speaks a steady tone in place of the test device's short beeps. `hear()` answers when the other side's tone is heard from now on. */
const SPEAK_AND_HEAR = `
  navigator.mediaDevices.getUserMedia = async () => {
    const context = new AudioContext();
    const voice = context.createOscillator();
    const out = context.createMediaStreamDestination();
    voice.connect(out);
    voice.start();
    return out.stream;
  };
  const voices = new Set();
  const Connection = RTCPeerConnection;
  globalThis.RTCPeerConnection = class extends Connection {
    constructor(...options) {
      super(...options);
      this.addEventListener('track', ({ track }) => track.kind === 'audio' && voices.add(track));
    }
  };
  globalThis.hear = async () => {
    const until = Date.now() + 30_000;
    const context = new AudioContext();
    const analysers = new Map();
    const samples = new Uint8Array(2048);
    const isLoud = (analyser) => {
      analyser.getByteTimeDomainData(samples);
      return samples.some((sample) => Math.abs(sample - 128) > 5);
    };
    while (![...analysers.values()].some(isLoud)) {
      if (Date.now() > until) return Number.POSITIVE_INFINITY;
      for (const voice of voices) {
        if (analysers.has(voice) || voice.readyState === 'ended') continue;
        const analyser = context.createAnalyser();
        context.createMediaStreamSource(new MediaStream([voice])).connect(analyser);
        analysers.set(voice, analyser);
      }
      await new Promise((done) => setTimeout(done, 5));
    }
    const heardAt = Date.now();
    await context.close();
    return heardAt;
  };
`;
/**
 * Goes as a string because the function exists only in the page, put there by the script above.
 * The answer is a moment, not a duration, and Infinity when nothing was heard within 30 seconds. A
 * silent sample is 128, and one that lies more than 5 away from it counts as sound. Tracks of
 * ended calls are passed over.
 */
const hear = (page: Page) => page.evaluate<number>('hear()');

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

/** From the press until a conversation lies under the finger again. */
const hangUp = (page: Page) =>
  page.evaluate(async () => {
    // The clock and the click are both in the page, so the way of the test's command doesn't
    // count.
    const start = performance.now();
    document.querySelector<HTMLElement>('[aria-label="Hang up"]')?.click();
    // Asks what lies at the middle of the window. A list that is there but still covered by
    // something else doesn't pass, which a plain search for its rows would miss.
    const isFree = () =>
      document
        .elementFromPoint(innerWidth / 2, innerHeight / 2)
        ?.closest('[role=button]')
        ?.textContent?.includes('Chat ');
    while (!isFree()) {
      if (performance.now() - start > 10_000) throw new Error('The list did not come back.');
      await new Promise(requestAnimationFrame);
    }
    return performance.now() - start;
  });

/** The call's line is gone for some seconds. From its return until both hear each other, and are told so. */
async function comeBack({ page, context }: Person, friend: Page, sound: { cut(is: boolean): void }, drop: () => void) {
  const lost = page.getByText('Reconnecting...').first();
  await context.setOffline(true);
  sound.cut(true);
  drop();
  // The page must have noticed the loss before the line returns, or there would be no notice whose
  // end could be waited for.
  await lost.waitFor();
  await page.waitForTimeout(5000);
  // Taken before the line is given back, so the time of that step counts too.
  const start = Date.now();
  sound.cut(false);
  await context.setOffline(false);
  // A notice that doesn't go away in time becomes Infinity, which fails the budget but lets the
  // other figures be finished.
  const told = lost.waitFor({ state: 'detached' }).then(Date.now, () => Number.POSITIVE_INFINITY);
  // The last of the three moments decides. With the start at 1000, sound at 2400 and 2100 and the
  // notice gone at 2600, it took 1600 ms.
  return Math.max(...(await Promise.all([hear(page), hear(friend), told]))) - start;
}

/** The share of the time in which the page's own script ran. */
async function scriptShare(page: Page) {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  // The browser gives a running total in seconds, so only the difference of two readings says
  // something. If the figure is missing, NaN comes out, and the comparison with the budget is then
  // false.
  const seconds = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? Number.NaN;
  };
  const before = await seconds();
  await page.waitForTimeout(TALK_MS);
  const after = await seconds();
  await session.detach();
  // From seconds to a percentage of the talk: 0.4 s of script in 10,000 ms is 4 %.
  return ((after - before) * 1000 * 100) / TALK_MS;
}

/** Mara, who has a thousand chats, is called by Jonas. */
export async function measure(): Promise<Figure[]> {
  const world = await openWorld();
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    const me = world.server.people.find(({ alias }) => alias === 'Mara')?.id ?? '';
    await inDatabase(mara.page, fillChats, { me, count: 1000 });
    const line = await soundLine(mara.context);
    // The script takes hold only in documents loaded after it was added, hence the reload. It has
    // to replace the connection class before the app makes a connection.
    for (const { context, page } of [mara, jonas]) {
      await context.addInitScript(SPEAK_AND_HEAR);
      await page.reload();
    }
    await mara.page.getByText('Chat 0', { exact: true }).waitFor();
    await jonas.page.getByRole('button', { name: /Mara/ }).first().click();

    const sounds: number[] = [];
    const returns: number[] = [];
    const comebacks: number[] = [];
    let script = 0;
    for (let run = 0; run < RUNS; run++) {
      await press(jonas.page, 'Voice call');
      await mara.page.getByRole('button', { name: 'Accept call' }).waitFor();
      // As long as somebody needs to see who calls.
      await mara.page.waitForTimeout(2000);
      // Not awaited yet: the page should already be listening when the call is accepted, so that
      // the first sound isn't noticed late.
      const heard = hear(jonas.page);
      const accepted = await mara.page.evaluate(() => {
        document.querySelector<HTMLElement>('[aria-label="Accept call"]')?.click();
        return Date.now();
      });
      sounds.push((await heard) - accepted);
      // Once is enough, as it takes ten seconds. It stands before hanging up because the two must
      // still be talking.
      if (!run) script = await scriptShare(mara.page);
      returns.push(await hangUp(mara.page));
      // The next call may begin only when the other side has left this one as well.
      await jonas.page.getByRole('button', { name: 'Hang up' }).waitFor({ state: 'detached' });
    }
    // This call stays open for all three cuts and for the long wait after them.
    await press(jonas.page, 'Voice call');
    await press(mara.page, 'Accept call');
    await mara.page.waitForTimeout(5000);
    for (let run = 0; run < 3; run++) {
      comebacks.push(await comeBack(mara, jonas.page, line, () => world.server.controls.dropCalls()));
      await mara.page.waitForTimeout(2000);
    }
    // Half a minute after a new way was found, whoever may still send on it has been asked again.
    await mara.page.waitForTimeout(LASTS_MS);
    // Infinity from either side means that the call has fallen silent. That turns the figure for
    // coming back into Infinity, however quick the single returns were.
    const lasts = Math.max(...(await Promise.all([hear(mara.page), hear(jonas.page)]))) < Number.POSITIVE_INFINITY;
    line.close();
    // A middle of 1900 ms from accepting to the sound leaves 400 ms once the expected silence is
    // taken off.
    const [sound, free, back] = [middle(sounds) - SILENT_MS, middle(returns), lasts ? middle(comebacks) : Number.POSITIVE_INFINITY];
    return [
      { name: 'from "Accept" to the first sound, beyond the first silence', value: sound, unit: 'ms', budget: '< 1 s', ok: sound < 1000 },
      { name: 'from "Hang up" to a list of 1,000 chats', value: free, unit: 'ms', budget: '< 300 ms', ok: free < 300 },
      { name: 'a call comes back after a lost line, and stays', value: back, unit: 'ms', budget: '2 s', ok: back <= 2000 },
      { name: "script on the page's thread while two talk", value: script, unit: '%', budget: '< 5 %', ok: script < 5 },
    ];
  } finally {
    await world.close();
  }
}
