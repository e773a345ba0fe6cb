import { type Browser, type BrowserContext, chromium, type Page } from 'playwright';
import type { Entrances } from '../server/links/add-page';
import { type RunningServer, startServer } from '../server/start';
import { readsFirst } from '../test/reads-first';
import { hostWebBuild } from './web-host';

const args = [
  '--disable-quic',
  '--no-first-run',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  // a test picture and a beep in place of camera and microphone, allowed without a question
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  // Half of a flow's processor time went into making the database's code faster, anew for each person. Only who measures needs that.
  ...(process.env.MIVRA_MEASURES ? [] : ['--js-flags=--liftoff-only']),
];

export type Person = { page: Page; context: BrowserContext; problems: string[] };

type Hosted = Parameters<typeof hostWebBuild>[1] & {
  /** gives another address for the server, such as that of a slow line to it */
  reachedBy?: (url: string) => Promise<string>;
  /** As on phones, a finger that pulls a page down loads it anew. A mouse's wheel doesn't turn round at once there. */
  pullsToReload?: boolean;
};

/** A server, the client's host and a browser, with one window for each person who comes in. */
export async function openWorld({
  cloudBackup,
  notificationService,
  compresses,
  reachedBy,
  pullsToReload = false,
  ...options
}: Parameters<typeof startServer>[0] & Hosted = {}) {
  const entrances: Entrances = {};
  const server: RunningServer = await startServer({ port: 0, entrances, ...options });
  const host = await hostWebBuild((await reachedBy?.(server.url)) ?? server.url, { cloudBackup, notificationService, compresses });
  entrances.webClient = host.url;
  const browser: Browser = await chromium.launch({
    executablePath: process.env.CHROME_PATH,
    args: pullsToReload ? [...args, '--pull-to-refresh=1'] : args,
  });

  /** A browser of their own, which shares nothing with the others. */
  async function person(settings: Parameters<Browser['newContext']>[0] = {}): Promise<Person> {
    const context = await browser.newContext({ viewport: { width: 390, height: 780 }, locale: 'en-GB', ...settings });
    // Scripts that tsx runs, such as the one that takes pictures of all screens, note the names of functions by this.
    await context.addInitScript('globalThis.__name ??= (made) => made');
    await context.addInitScript(readsFirst, true);
    const page = await context.newPage();
    const problems: string[] = [];
    page.on('pageerror', (error) => problems.push(error.message));
    await page.goto(host.url);
    return { page, context, problems };
  }

  /** Ends on the home screen, or where the field with this hint is. */
  async function signIn(page: Page, alias: string, hint?: string) {
    const account = server.people.find((known) => known.alias === alias);
    if (!account) throw new Error(`Nobody is called ${alias}.`);
    await page.getByRole('button', { name: 'Sign in' }).click();
    await page.getByLabel('Email').fill(account.email);
    await page.getByLabel('Password', { exact: true }).fill(account.password);
    await page.getByRole('button', { name: 'Log in' }).click();
    await (hint ? page.getByPlaceholder(hint) : page.getByRole('tab', { name: 'Chats' })).waitFor();
  }

  return {
    server,
    browser,
    address: host.url,
    person,
    signIn,
    /** One of the server's people, signed in. */
    async enter(alias: string, settings?: Parameters<typeof person>[0]): Promise<Person> {
      const entered = await person(settings);
      await signIn(entered.page, alias);
      return entered;
    },
    async close() {
      await browser.close();
      await host.close();
      await server.close();
    },
  };
}
