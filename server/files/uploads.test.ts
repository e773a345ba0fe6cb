/*
 * Sends files as base64 through the GraphQL mutation and fetches them back under `/media`, all as
 * one person on one server. The first group covers what is taken in and what is refused, on both
 * sides of the size at which a text goes to disk; the second covers how a stored file is answered:
 * ranges, headers and unknown names.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { signIn, type TestPerson } from '../test-person';

let server: RunningServer;
let mara: TestPerson;
beforeAll(async () => {
  server = await startServer();
  mara = await signIn(server, server.people[0]?.email, 'phone');
});
afterAll(() => server.close());

const MUTATION =
  'mutation createChatMediaApp($media: String!, $type: String!) { createChatMediaApp(input: { media: $media, type: $type }) { name } }';
/**
 * Brings both kinds of failure into one `error`: a refusal of the whole request comes as
 * `body.error`, one from a resolver as the first entry of `body.errors`.
 */
const upload = (media: string, type = 'image/png') =>
  mara.ask('POST', '/graphql', { query: MUTATION, variables: { media, type } }).then(({ status, body }) => ({
    status,
    name: body.data?.createChatMediaApp?.name as string | undefined,
    error: body.error ?? body.errors?.[0].message,
  }));
const fetchFile = (name: string | undefined, headers = {}, method = 'GET') => fetch(`${server.url}/media/${name}`, { headers, method });
/**
 * The same length gives the same bytes again, so a test can rebuild what it sent. The shifted part
 * breaks the repetition after 251 bytes; byte 9, for example, is 279 % 251 = 28.
 */
const bytes = (length: number) => Buffer.from(Array.from({ length }, (_, at) => (at * 31 + (at >> 8)) % 251));

describe('an upload', () => {
  // Up to 64 KB stay in the request, larger ones go to disk while they arrive; the padding comes in all three lengths.
  it.each([0, 1, 2, 3, 49_152, 49_153, 1_000_000, 1_000_001])('of %i bytes is served as it was', async (size) => {
    // 49,152 bytes make 65,536 characters, the longest text that stays in the request; one byte
    // more makes 65,540.
    const { name } = await upload(bytes(size).toString('base64'));
    const served = await fetchFile(name);
    expect([served.status, served.headers.get('content-length')]).toEqual([200, String(size)]);
    expect(Buffer.from(await served.arrayBuffer()).equals(bytes(size))).toBe(true);
  });

  // The short text fails when the resolver encodes it again, the others while they are written to
  // disk. 100,000 bytes end in `==`, so four more characters come too late; 99,999 bytes need no
  // padding, so the extra `A` is left over at the end.
  it.each([
    ['a short text', 'no base64!'],
    ['a long text', 'no base64!'.repeat(10_000)],
    ['something after the padding', `${bytes(100_000).toString('base64')}AAAA`],
    ['an unfinished end', `${bytes(99_999).toString('base64')}A`],
  ])('is refused when it has %s, and leaves nothing', async (_what, media) => {
    const before = readdirSync(server.filesFolder);
    const { name, error } = await upload(media);
    expect([name, error]).toEqual([undefined, 'The file is no valid base64.']);
    expect(readdirSync(server.filesFolder)).toEqual(before);
  });

  it('needs a session', async () => {
    const answer = await fetch(`${server.url}/graphql`, { method: 'POST', body: JSON.stringify({ query: '{ health }' }) });
    expect([answer.status, await answer.text()]).toEqual([401, 'Invalid token']);
  });
});

describe('a stored file', () => {
  it('comes in ranges, as players ask for them', async () => {
    const { name } = await upload(bytes(1000).toString('base64'), 'video/mp4');
    const part = async (range: string) => {
      const answer = await fetchFile(name, { range });
      return [answer.status, answer.headers.get('content-range'), (await answer.arrayBuffer()).byteLength];
    };
    expect(await part('bytes=0-')).toEqual([206, 'bytes 0-999/1000', 1000]);
    expect(await part('bytes=10-19')).toEqual([206, 'bytes 10-19/1000', 10]);
    // Without a start, the number counts from the end: 1000 - 5 = 995.
    expect(await part('bytes=-5')).toEqual([206, 'bytes 995-999/1000', 5]);
    expect(await part('bytes=990-5000')).toEqual([206, 'bytes 990-999/1000', 10]);
    // The last byte is 999, so a start of 1000 lies outside.
    expect(await part('bytes=1000-')).toEqual([416, 'bytes */1000', 0]);
  });

  it('never runs as a page, whatever its sender calls it', async () => {
    // The last type tries to add a header of its own; it matches no type that may be shown, so it
    // never reaches the answer.
    for (const type of ['text/html', 'image/svg+xml', 'application/pdf', 'image/png\r\nset-cookie: a=b']) {
      const { name } = await upload(Buffer.from('<script>alert(1)</script>').toString('base64'), type);
      const { headers } = await fetchFile(name);
      expect([headers.get('content-type'), headers.get('content-disposition')]).toEqual(['application/octet-stream', 'attachment']);
      expect([headers.get('x-content-type-options'), headers.get('set-cookie')]).toEqual(['nosniff', null]);
      expect(headers.get('content-security-policy')).toContain('sandbox');
    }
  });

  it('is missing under any other name, one outside its folder among them', async () => {
    const { name } = await upload(bytes(9).toString('base64'));
    expect((await fetchFile(name, {}, 'HEAD')).status).toBe(200);
    // The slashes are encoded because fetch would resolve a plain `/../` before sending.
    for (const other of ['', 'nothing', `${name}x`, '..%2fserver.db', `x/../${name}`.replace('/../', '%2f..%2f')])
      expect((await fetchFile(other, {}, 'HEAD')).status).toBe(404);
    expect(readFileSync(join(server.filesFolder, String(name)))).toHaveLength(9);
  });
});
