import { rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { OWN_CHOICES } from '../store/settings';
import { openSynced, signIn, soon } from '../test-person';

let server: RunningServer;
const file = join(tmpdir(), `mivra-server-${process.pid}.db`);
const open: { close(): Promise<void> }[] = [];

afterEach(async () => {
  for (const db of open.splice(0)) await db.close();
  await server.close();
  for (const suffix of ['', '-wal', '-shm']) rmSync(file + suffix, { force: true });
});

it('streams what a person may see, and once they are out keeps it as it was', async () => {
  server = await startServer({ syncHeartbeatMs: 50 });
  const mara = await signIn(server, 'mara@mivra.example', 'stream-mara');
  const guest = await signIn(server, undefined, 'stream-guest');
  const db = await openSynced(guest);
  open.push(db);
  const names = () =>
    db.getAll<{ name: string }>('SELECT name FROM conversations ORDER BY name').then((rows) => rows.map((row) => row.name));
  expect(await db.getAll('SELECT alias FROM contacts ORDER BY alias')).toEqual([{ alias: 'Amina' }, { alias: 'Jonas' }, { alias: 'Mara' }]);
  expect(await names()).toEqual([]);

  const { body: group } = await mara.ask('POST', '/api/conversations', { type: 'group', name: 'Choir', participants: [guest.id] });
  await soon(async () => expect(await names()).toEqual(['Choir']));
  await mara.ask('PUT', `/api/conversations/${group.id}/powersync`, { name: 'Big choir', total_messages: 7 });
  await soon(async () => expect(await names()).toEqual(['Big choir']));
  expect(await db.get('SELECT total_messages, is_encrypted, can_send_messages FROM conversations')).toEqual({
    total_messages: 0,
    is_encrypted: 1,
    can_send_messages: 1,
  });

  const place = (userId: string) => group.participants.find((participant: { user_id: string }) => participant.user_id === userId);
  const last_read_at = new Date().toISOString();
  const ofEach = (whenTime: string | null, whenFlag: number) =>
    Object.fromEntries(Object.entries(OWN_CHOICES).map(([name, kind]) => [name, kind === 'time' ? whenTime : whenFlag]));
  await mara.ask('PUT', `/api/participants/${place(mara.id).id}`, {
    last_read_at,
    ...ofEach(new Date(Date.now() + 60_000).toISOString(), 1),
  });
  const sql = `SELECT last_read_at, ${Object.keys(OWN_CHOICES).join(', ')} FROM conversation_participants WHERE user_id = ?`;
  await soon(async () => expect(await db.get(sql, [mara.id])).toEqual({ last_read_at, ...ofEach(null, 0) }));

  const own = place(guest.id);
  await mara.ask('PUT', `/api/participants/${own.id}`, { status: 'left' });
  const status = () => db.get('SELECT status FROM conversation_participants WHERE id = ?', [own.id]);
  await soon(async () => expect(await status()).toEqual({ status: 'left' }));
  await mara.ask('PUT', `/api/conversations/${group.id}/powersync`, { name: 'Without guests' });
  const { body: other } = await mara.ask('POST', '/api/conversations', { type: 'group', name: 'Next', participants: [guest.id] });
  await soon(async () => expect(await names()).toEqual(['Big choir', 'Next']));
  const again = await openSynced(await signIn(server, 'jonas@mivra.example', 'stream-jonas'));
  open.push(again);
  expect(await again.getAll("SELECT id FROM conversations WHERE name LIKE '%choir%'")).toEqual([]);

  await mara.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [guest.id] });
  await soon(async () => expect(await names()).toEqual(['Next', 'Without guests']));
  expect(await status()).toEqual({ status: 'active' });
  await guest.ask('DELETE', `/api/conversations/${other.id}`);
  await soon(async () => expect(await names()).toEqual(['Without guests']));
});

it('gives all of a group to whoever was taken out while they were away, and is back', async () => {
  server = await startServer();
  const mara = await signIn(server, 'mara@mivra.example', 'back-mara');
  const guest = await signIn(server, undefined, 'back-guest');
  const { endpoint, token } = (await guest.ask('GET', '/api/powersync/token')).body;
  /** The lines of a new stream, for a client that has these buckets. */
  async function* stream(buckets: object[]) {
    const body = JSON.stringify({ buckets });
    const response = await fetch(`${endpoint}/sync/stream`, { method: 'POST', headers: { authorization: `Token ${token}` }, body });
    let rest = '';
    for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array>) {
      const lines = (rest + new TextDecoder().decode(chunk)).split('\n');
      rest = lines.pop() ?? '';
      for (const line of lines) yield JSON.parse(line);
    }
  }
  const { body: group } = await mara.ask('POST', '/api/conversations', { type: 'group', name: 'Choir', participants: [] });
  const { value: first } = await stream([]).next();
  const [feed] = first.checkpoint.buckets[0].bucket.split(':');
  const name = `${feed}:conversation:${group.id}`;
  for await (const { checkpoint, data } of stream([{ name, after: '9999' }])) {
    if (checkpoint) await mara.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [guest.id] });
    if (data?.bucket !== name) continue;
    expect(data.after).toBe('0');
    break;
  }
});

it("lets the server's row win over a local change that it doesn't know", async () => {
  server = await startServer({ syncHeartbeatMs: 50 });
  const db = await openSynced(await signIn(server, 'jonas@mivra.example', 'unconfirmed'));
  open.push(db);
  await db.execute("UPDATE contacts SET custom_nickname = 'Boss'");
  await soon(async () => expect(await db.getAll('SELECT id FROM contacts WHERE custom_nickname IS NOT NULL')).toEqual([]));
});

it('goes on where it was after a restart', async () => {
  server = await startServer({ file, syncHeartbeatMs: 50 });
  const { port } = server;
  const mara = await signIn(server, 'mara@mivra.example', 'restarted');
  const db = await openSynced(mara);
  open.push(db);
  const before = await db.getAll<{ id: string }>('SELECT id FROM contacts ORDER BY id');
  const [first] = before;
  await server.close();
  server = await startServer({ file, port, syncHeartbeatMs: 50 });
  await mara.ask('PUT', `/api/contacts/${first?.id}`, { is_favorite: true });
  await soon(async () => expect(await db.getAll('SELECT id FROM contacts WHERE is_favorite = 1')).toEqual([first]));
  expect(await db.getAll('SELECT id FROM contacts')).toHaveLength(before.length);
});
