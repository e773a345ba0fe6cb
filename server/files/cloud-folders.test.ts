/*
 * Runs one server for the whole file and takes a single file through its life: stored, hit by an
 * upload that breaks off, listed, kept from a second person and from a request without a token,
 * and deleted. The steps build on each other, so their order matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { signIn, type TestPerson } from '../test-person';

let server: RunningServer;
beforeAll(async () => {
  server = await startServer();
});
afterAll(() => server.close());

test('a person keeps files that nobody else reaches, and an upload that breaks off leaves the former one', async () => {
  const mara = await signIn(server, server.people[0]?.email, 'mara-1');
  const jonas = await signIn(server, server.people[1]?.email, 'jonas-1');
  const ask = (who: TestPerson, path: string, request: RequestInit = {}) =>
    fetch(`${server.url}/cloud/${encodeURIComponent(path)}`, { ...request, headers: { authorization: `Bearer ${who.token}` } });
  // Fetch accepts a stream as a body only with `duplex: 'half'`.
  const put = (body: BodyInit) => ask(mara, 'keys/one.enc', { method: 'PUT', body, duplex: 'half' } as RequestInit);
  expect((await put('sealed')).status).toBe(200);

  const broken = new ReadableStream({
    start(stream) {
      stream.enqueue(new TextEncoder().encode('half of'));
      setTimeout(() => stream.error(new Error('the line is gone')), 100);
    },
  });
  await expect(put(broken)).rejects.toThrow();
  expect(await (await ask(mara, 'keys/one.enc')).text()).toBe('sealed');
  const headers = { authorization: `Bearer ${mara.token}` };
  // `ask` would encode the percent sign and make the path well-formed, so this one is fetched
  // directly.
  expect((await fetch(`${server.url}/cloud/%zz`, { method: 'PUT', headers, body: 'x' })).status).toBe(400);
  // An empty path asks for the list; 6 is the length of 'sealed'.
  expect(await (await ask(mara, '')).json()).toMatchObject({ files: [{ path: 'keys/one.enc', size: 6 }] });
  expect(await (await ask(jonas, '')).json()).toEqual({ files: [] });
  expect((await ask(jonas, 'keys/one.enc')).status).toBe(404);
  expect((await fetch(`${server.url}/cloud/keys%2Fone.enc`)).status).toBe(401);
  expect((await ask(mara, 'keys/one.enc', { method: 'DELETE' })).status).toBe(200);
  expect((await ask(mara, 'keys/one.enc')).status).toBe(404);
});
