import { connect } from 'node:net';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { goOnline, joinTopic, request, signIn, type TestPerson } from '../test-person';

let server: RunningServer;
let mara: TestPerson;
beforeAll(async () => {
  server = await startServer();
  mara = await signIn(server, 'mara@mivra.example', 'phone');
});
afterAll(() => server.close());

/** The first line of the answer. What the server doesn't catch fails the run. */
const send = (text: string, isReset = false) =>
  new Promise<string>((done) => {
    let answer = '';
    const line = connect(server.port, '127.0.0.1', () => {
      line.write(text);
      if (isReset) line.resetAndDestroy();
    });
    line.on('data', (data) => {
      answer += data;
      line.destroy();
    });
    line.on('error', () => {});
    line.on('close', () => done(answer.split('\r\n')[0] ?? ''));
  });

const UPGRADE =
  'Host: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n';

it('goes on after addresses that are none, and after clients that are gone before they are refused', async () => {
  expect(await send(`GET // HTTP/1.1\r\n${UPGRADE}`)).toBe('HTTP/1.1 404 Not Found');
  expect(await send('GET // HTTP/1.1\r\nHost: x\r\n\r\n')).toBe('HTTP/1.1 400 Bad Request');
  for (const path of ['/', '/socket/websocket?token=x', '/rtc/v1?access_token=x'])
    for (let i = 0; i < 20; i++) await send(`GET ${path} HTTP/1.1\r\n${UPGRADE}`, true);
  expect((await request(server, 'GET', '/api/public/health')).status).toBe(200);
});

it('answers bodies of any shape and size', async () => {
  const deep = `${'['.repeat(100_000)}${']'.repeat(100_000)}`;
  const search = async (body: string) => {
    const headers = { authorization: `Bearer ${mara.token}` };
    return (await fetch(`${server.url}/api/users/search`, { method: 'POST', headers, body })).status;
  };
  expect([
    await search(deep),
    await search(`{"query":${deep}}`),
    await search(`{"query":"${'a'.repeat(100_000)}"}`),
    await search('{"query":"a","from":-1e400,"size":1e400}'),
    await search('{"query"'),
    await search(' '.repeat(5_000_000)),
    await search('{"query":"a"}'),
  ]).toEqual([200, 200, 200, 200, 400, 413, 200]);
});

it('knows topics, events and actions from its own lists only', async () => {
  const { body: group } = await mara.ask('POST', '/api/conversations', { type: 'group', participants: [] });
  const device = await goOnline(server, mara);
  const open = device.open(group.id);
  await open.joined;
  for (const name of ['constructor', 'toString', '__proto__']) {
    await expect(open.push('message:update', { action: name })).rejects.toMatchObject({ code: 'INVALID_ACTION' });
    await expect(open.push(name)).rejects.toMatchObject({ code: 'INVALID_ACTION' });
  }
  await expect(joinTopic(device.socket, 'constructor:x').joined).rejects.toMatchObject({ code: 'NOT_FOUND' });
});
