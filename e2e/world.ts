import { type Browser, type BrowserContext, chromium, type Page } from 'playwright';
import { type RunningServer, startServer } from '../server/start';
import { hostWebBuild } from './web-host';

const args = ['--disable-quic', '--no-first-run', '--disable-background-networking', '--disable-component-update', '--disable-sync'];

export type Person = { page: Page; context: BrowserContext; problems: string[] };

/** A server, the client's host and a browser, with one window for each person who comes in. */
export async function openWorld(options: Parameters<typeof startServer>[0] = {}) {
  const server: RunningServer = await startServer({ port: 0, ...options });
  const host = await hostWebBuild(server.url);
  const browser: Browser = await chromium.launch({ executablePath: process.env.CHROME_PATH, args });

  return {
    server,
    address: host.url,
    /** A browser of their own, which shares nothing with the others. */
    async person(settings: Parameters<Browser['newContext']>[0] = {}): Promise<Person> {
      const context = await browser.newContext({ viewport: { width: 390, height: 780 }, locale: 'en-GB', ...settings });
      const page = await context.newPage();
      const problems: string[] = [];
      page.on('pageerror', (error) => problems.push(error.message));
      await page.goto(host.url);
      return { page, context, problems };
    },
    async close() {
      await browser.close();
      await host.close();
      await server.close();
    },
  };
}
