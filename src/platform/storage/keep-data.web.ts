import { log } from '../basics/log';

/** Otherwise the browser may clear the site's data, messages and keys included, as soon as it runs out of room. */
export function askToKeepData() {
  const asked = navigator.storage?.persist?.();
  asked?.catch((failure) => log.warn('The browser could not be asked to keep the data:', failure));
}
