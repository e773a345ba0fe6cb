import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { SiteReader } from './site-reader';

let site: Server;
let reader: SiteReader;
const asked: string[] = [];

beforeAll(async () => {
  site = createServer((request, response) => {
    asked.push(`${request.headers.host}${request.url} ${request.headers['user-agent']}`);
    const [, kind = '', rest = ''] = /^\/(\w*)\??(.*)$/.exec(request.url ?? '') ?? [];
    if (kind === 'switch') return response.socket?.write('HTTP/1.1 101 Switching Protocols\r\nConnection: upgrade\r\nUpgrade: x\r\n\r\n');
    if (kind === 'to') return response.writeHead(302, { location: decodeURIComponent(rest) }).end();
    if (kind !== 'endless') return response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Garden</title>');
    const fill = () => {
      while (response.write('x'.repeat(65_536)));
    };
    response.on('drain', fill);
    fill();
  });
  await new Promise<void>((done) => site.listen(0, '127.0.0.1', done));
  reader = new SiteReader({ 'garden.example': (site.address() as AddressInfo).port });
});
afterAll(() => {
  site.closeAllConnections();
  site.close();
});

const read = (address: string) => reader.read('mara', address, 'Reader/1.0');

test('a page is read, where its redirects lead, and no more of it than half a megabyte', async () => {
  expect(await read('http://garden.example/to?/beans')).toMatchObject({
    url: 'http://garden.example/beans',
    status: 200,
    content_type: 'text/html',
    is_whole: true,
    body: Buffer.from('<title>Garden</title>').toString('base64'),
  });
  expect(asked.at(-1)).toBe('garden.example/beans Reader/1.0');
  const { body, is_whole } = await read('https://garden.example/endless');
  expect([Buffer.from(body, 'base64').length, is_whole]).toEqual([512 * 1024, false]);
});

test('no address leads into the network that the server is in, not even after a redirect', async () => {
  const inside = (site.address() as AddressInfo).port;
  const count = asked.length;
  for (const address of [
    `http://127.0.0.1:${inside}/`,
    'http://127.0.0.1/',
    'http://2130706433/',
    'http://0x7f.1/',
    'http://localhost/',
    'http://10.1.2.3/',
    'http://192.168.0.1/',
    'http://169.254.169.254/latest',
    'http://[::1]/',
    'http://[::ffff:10.0.0.1]/',
    'http://[fd00::1]/',
    'http://[2002:0a00:0001::1]/',
    'http://garden.example:8080/',
    'http://mara:secret@garden.example/',
    'file:///etc/hosts',
  ]) {
    await expect(read(address), address).rejects.toMatchObject({ status: 403 });
    await expect(read(`http://garden.example/to?${encodeURIComponent(address)}`), address).rejects.toMatchObject({ status: 403 });
  }
  await expect(read(`http://garden.example${'/to?'.repeat(7)}`), 'on and on').rejects.toMatchObject({ status: 403 });
  expect(asked.slice(count).filter((line) => !line.includes('/to?'))).toEqual([]);
});

test('sites that change the protocol use up nobody’s turns', async () => {
  const all = Array.from({ length: 16 }, () => read('http://garden.example/switch').catch(({ status }) => status));
  expect(new Set(await Promise.all(all))).toEqual(new Set([502, 429]));
  await expect(read('http://garden.example/beans')).resolves.toMatchObject({ status: 200 });
});
