import { afterAll, beforeAll, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import type { Entrances } from './add-page';

let server: RunningServer;
const entrances: Entrances = {};
beforeAll(async () => {
  server = await startServer({ entrances });
});
afterAll(() => server.close());

const get = (path: string) => fetch(server.url + path, { headers: { 'user-agent': 'Android' } });
const linksIn = (page: string) => [...page.matchAll(/href="([^"]*)"/g)].map(([, address]) => address);

it('a link to somebody leads into the app, and to the client that is known, whatever stands in it', async () => {
  const evil = `"><script>alert(1)</script>&next=https://evil.example`;
  const path = `/add/${encodeURIComponent(evil)}`;
  const page = await (await get(`${path}?client=https://evil.example`)).text();
  expect(linksIn(page)).toEqual([`mivra:/${path.replaceAll("'", '&#39;')}`]);
  expect(page).not.toContain('<script');
  expect(page).toContain('&quot;&gt;&lt;script&gt;');

  entrances.webClient = 'https://web.example/';
  const answer = await get('/add/%40Mara');
  expect(linksIn(await answer.text())).toEqual(['mivra://add/Mara', 'https://web.example/add/Mara']);
  expect(answer.headers.get('content-security-policy')).toContain("default-src 'none'");
  expect([(await get('/add/')).status, (await get('/add/%')).status, (await get('/add/a/b')).status]).toEqual([404, 400, 404]);
});

it('phones are told which app opens such links only when it is known', async () => {
  const files = ['assetlinks.json', 'apple-app-site-association'].map((name) => `/.well-known/${name}`);
  const statuses = async () => Promise.all(files.map(async (file) => (await get(file)).status));
  expect(await statuses()).toEqual([404, 404]);
  Object.assign(entrances, { androidCertificates: ['AA:BB'], appleTeam: 'TEAM' });
  const [android, apple] = await Promise.all(files.map(async (file) => (await get(file)).json()));
  expect(android[0].target).toEqual({ namespace: 'android_app', package_name: 'app.mivra', sha256_cert_fingerprints: ['AA:BB'] });
  expect(apple.applinks.details[0].appIDs).toEqual(['TEAM.app.mivra']);
});
