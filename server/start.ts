import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { accountRoutes } from './accounts';
import { contactRoutes } from './contact-routes';
import { conversationRoutes } from './conversation-routes';
import { type DemoPerson, settleDemoPeople } from './demo-people';
import { deviceRoutes } from './device-routes';
import { allowBrowsers, answerJson, type FindRoute, publicRoute, readBody, route, router } from './http';
import { KeyDirectory } from './key-directory';
import { keyRoutes } from './key-routes';
import { Membership } from './membership';
import { participantRoutes } from './participant-routes';
import { peopleRoutes } from './people-routes';
import { Refusal } from './refusal';
import { responseRoutes } from './response-routes';
import { Sessions } from './sessions';
import { Store } from './store';
import { SyncStreams } from './sync-stream';
import { Tokens } from './tokens';

export type ServerOptions = {
  /** 0 takes a free one */
  port?: number;
  host?: string;
  /** the data file; without one everything is gone at the end */
  file?: string;
  demoPassword?: string;
  accessTokenSeconds?: number;
  syncHeartbeatMs?: number;
};

export type RunningServer = {
  url: string;
  port: number;
  people: DemoPerson[];
  close(): Promise<void>;
};

export async function startServer(options: ServerOptions = {}): Promise<RunningServer> {
  const { port = 0, host = '127.0.0.1', file = ':memory:', demoPassword = 'mivra-demo' } = options;
  const store = new Store(file);
  const tokens = new Tokens(store.setting('token_secret', () => randomBytes(32).toString('base64url')));
  const sessions = new Sessions(store, tokens, options.accessTokenSeconds ?? 3600);
  const membership = new Membership(store);
  const directory = new KeyDirectory(store);
  const people = await settleDemoPeople(store, membership, demoPassword);
  const sync = new SyncStreams(store, sessions, options.syncHeartbeatMs ?? 5000);
  store.onWrite = () => sync.wake();

  const findRoute = router([
    publicRoute('GET', '/api/public/health', () => ({ status: 'ok' })),
    ...(await accountRoutes(store, sessions, () => {})),
    route('GET', '/api/powersync/token', ({ caller, host: address }) => ({
      token: sessions.token('sync', caller),
      endpoint: `http://${address}`,
    })),
    ...conversationRoutes(store, membership),
    ...participantRoutes(store, membership),
    ...peopleRoutes(store, membership),
    ...contactRoutes(store),
    ...deviceRoutes(store),
    ...responseRoutes(store, membership),
    ...keyRoutes(store, directory),
  ]);

  const http = createServer((request, response) => {
    allowBrowsers(request, response);
    answer(request, response, findRoute, sessions, sync).catch((failure) => {
      if (response.headersSent) response.destroy();
      else if (failure instanceof Refusal) answerJson(response, failure.status, { error: failure.message, ...failure.details });
      else {
        console.error(`${request.method} ${request.url?.split('?')[0]} failed:`, failure);
        answerJson(response, 500, { error: 'Something went wrong on the server.' });
      }
    });
  });
  await listen(http, port, host);
  const taken = (http.address() as AddressInfo).port;

  return {
    url: `http://${host.includes(':') ? `[${host}]` : host}:${taken}`,
    port: taken,
    people,
    async close() {
      store.onWrite = () => {};
      await new Promise((done) => {
        http.close(done);
        http.closeAllConnections();
      });
      store.close();
    },
  };
}

const listen = (http: Server, port: number, host: string) =>
  new Promise<void>((done, failed) => {
    http.once('error', failed);
    http.listen(port, host, () => done());
  });

async function answer(request: IncomingMessage, response: ServerResponse, findRoute: FindRoute, sessions: Sessions, sync: SyncStreams) {
  const method = request.method ?? 'GET';
  if (method === 'OPTIONS') return response.writeHead(204).end();
  const host = request.headers.host ?? '';
  const url = new URL(request.url ?? '/', 'http://server');
  if (url.pathname === '/sync/stream' || url.pathname === '/write-checkpoint2.json') return sync.handle(request, response, url.pathname);

  const found = findRoute(method === 'HEAD' ? 'GET' : method, url.pathname);
  if (!found) throw new Refusal(404, 'There is nothing at this address.');
  const caller = found.route.isPublic ? undefined : sessions.find('api', (request.headers.authorization ?? '').replace(/^Bearer /, ''));
  // This exact text tells the client that the session is over, while an expired token only wants to be refreshed.
  if (caller === 'invalid') return response.writeHead(401, { 'content-type': 'text/plain' }).end('Invalid token');
  if (caller === 'expired') throw new Refusal(401, 'The token has expired.');
  const body = await readBody(request);
  const noCaller = { userId: '', deviceId: '', sessionId: '' };
  const result = await found.route.answer({ params: found.params, query: url.searchParams, body, host, caller: caller ?? noCaller });
  answerJson(response, 200, result);
}
