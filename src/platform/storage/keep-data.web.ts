import { clock } from '../basics/clock';
import { log } from '../basics/log';
import { keyValue } from './key-value';

const ASKED = 'asked_to_keep_data';
const MONTH_MS = 30 * 86_400_000;
/** A browser that takes longer has put the question to its person. */
const BY_ITSELF_MS = 500;

/**
 * Otherwise the browser may clear the site's data, messages and keys included, as soon as it runs out of room. Most decide by themselves, by
 * how much the site is used, and may say yes another day; where the person is asked, it is once a month at most.
 */
export async function askToKeepData() {
  try {
    const storage = globalThis.navigator?.storage;
    if (!storage?.persist || (await storage.persisted())) return;
    const askedAt = Number(await keyValue.read(ASKED));
    if (askedAt && Math.abs(clock.now() - askedAt) < MONTH_MS) return;
    // Before the answer: some people leave the question where it is.
    await keyValue.write(ASKED, String(clock.now()));
    const start = performance.now();
    if (!(await storage.persist()) && performance.now() - start < BY_ITSELF_MS) await keyValue.remove(ASKED);
  } catch (failure) {
    log.warn('The browser could not be asked to keep the data:', failure);
  }
}
