import { fileURLToPath } from 'node:url';
import { firefox, type Page } from 'playwright';
import { readsFirst } from '../test/reads-first';

const RELAY = fileURLToPath(new URL('./firefox-relay.mjs', import.meta.url));

/** The driver types by giving a field its value, which React takes for its own doing. So the browser types. */
const typeAsPeopleDo = () =>
  Object.defineProperty(window, '__pw_bidiInsertText', {
    get: () => (text: string) => void document.execCommand('insertText', false, text),
    set() {},
  });

/** One person's Firefox, which FIREFOX_PATH names. Each page opens in a window of its own. */
export async function openFirefox() {
  const browser = await firefox.launch({
    channel: 'moz-firefox',
    executablePath: RELAY,
    firefoxUserPrefs: {
      // a beep in place of a microphone, allowed without a question
      'media.navigator.streams.fake': true,
      'media.navigator.permission.disabled': true,
      // The machine may have nothing that sounds.
      'media.cubeb.force_mock_context': true,
    },
  });
  const context = await browser.newContext({ viewport: { width: 390, height: 780 }, locale: 'en-GB' });
  await context.addInitScript(typeAsPeopleDo);
  await context.addInitScript(readsFirst, true);
  const problems: string[] = [];
  return {
    problems,
    async open(address: string): Promise<Page> {
      const page = await context.newPage();
      page.on('pageerror', (error) => problems.push(error.message));
      await page.goto(address);
      return page;
    },
    close: () => browser.close(),
  };
}
