import { browserName } from '../app/browser-name';
import { clock } from '../basics/clock';
import { events } from '../basics/events';
import { features } from '../basics/features';
import { log } from '../basics/log';
import { keyValue } from './key-value';

const ASKED = 'asked_to_keep_data';
const TOLD = 'told_that_data_goes';
const MONTH_MS = 30 * 86_400_000;
/** A browser that takes longer has put the question to its person. */
const BY_ITSELF_MS = 500;

const isBrowser = (name: string) => browserName(navigator.userAgent).startsWith(name);
/** What a private window keeps goes with it anyway. */
const isPrivate = () =>
  navigator.storage.getDirectory().then(
    () => false,
    () => true,
  );

/** Firefox puts the question to its person, who reads first what it is for. */
const isAgreed = () =>
  new Promise<boolean>((answer) =>
    events.emit('notice', {
      title: 'Keep your messages here',
      message:
        'Firefox will ask whether Mivra may store data in this browser. If you allow it, your messages stay even when the disk runs full.',
      answers: [
        { label: 'Later', act: () => answer(false) },
        { label: 'Continue', act: () => answer(true) },
      ],
    }),
  );

/** Safari, and whatever else runs on its engine, deletes what a page has stored when it isn't visited for a week. */
async function tellThatDataGoes() {
  if (await keyValue.read(TOLD)) return;
  await keyValue.write(TOLD, 'yes');
  const way = features.cloudBackup
    ? 'A backup brings your messages back: you find it under “Data and storage” in the settings.'
    : 'Sign in on a second device, too: from there your messages come back.';
  events.emit('notice', {
    title: 'Open Mivra once a week',
    message: `This browser deletes your messages when you don’t open Mivra for seven days. ${way}`,
    answers: [{ label: 'OK' }],
  });
}

/**
 * Otherwise the browser may clear the site's data, messages and keys included, as soon as it runs out of room. Most decide by themselves, by
 * how much the site is used, and may say yes another day; where the person is asked, it is once a month at most.
 */
export async function askToKeepData(hasBackup: boolean) {
  try {
    const storage = globalThis.navigator?.storage;
    if (!storage?.persist || (await isPrivate())) return;
    if (isBrowser('Safari') && !hasBackup) await tellThatDataGoes();
    if (await storage.persisted()) return;
    const askedAt = Number(await keyValue.read(ASKED));
    if (askedAt && Math.abs(clock.now() - askedAt) < MONTH_MS) return;
    // Before the answer: some people leave the question where it is.
    await keyValue.write(ASKED, String(clock.now()));
    if (isBrowser('Firefox') && !(await isAgreed())) return;
    const start = performance.now();
    if (!(await storage.persist()) && performance.now() - start < BY_ITSELF_MS) await keyValue.remove(ASKED);
  } catch (failure) {
    log.warn('The browser could not be asked to keep the data:', failure);
  }
}
