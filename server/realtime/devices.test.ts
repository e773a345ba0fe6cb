import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type RunningServer, startServer } from '../start';
import { goOnline, request, signIn, soon } from '../test-person';

let server: RunningServer;
beforeEach(async () => {
  server = await startServer();
});
afterEach(() => server.close());

it('moves history from one device to another, and says when that ends', async () => {
  const [old, young] = [
    await goOnline(server, await signIn(server, 'mara@mivra.example', 'old')),
    await goOnline(server, await signIn(server, 'mara@mivra.example', 'young')),
  ];
  await goOnline(server, await signIn(server, 'jonas@mivra.example', 'not-hers'));
  expect((await young.sync.push('get_online_devices')).online_devices.sort()).toEqual(['old', 'young']);
  await expect(young.sync.push('request_complete_sync', { target_device_id: 'not-hers' })).rejects.toMatchObject({
    reason: 'That device is offline.',
  });

  const begin = async () => {
    await young.sync.push('request_complete_sync', { target_device_id: 'old' });
    await soon(() => expect(old.sync.got('start_sync_publishing').at(-1)?.targetDeviceId).toBe('young'));
    return old.sync.got('start_sync_publishing').at(-1)?.sessionId;
  };
  const publish = (session_id: string, batch_number: number, ...messages: string[]) =>
    old.sync.push('publish_sync_batch', { session_id, messages, batch_number, total_batches: 2 });
  const first = await begin();
  await publish(first, 1, 'a', 'b');
  await publish(first, 2, 'c');
  await soon(() => expect(young.sync.got('sync_completed')).toEqual([{ totalMessages: 3 }]));
  expect(young.sync.got('sync_data_batch')).toEqual([
    { isFirstBatch: true, messages: ['a', 'b'] },
    { isFirstBatch: false, messages: ['c'] },
  ]);

  const second = await begin();
  await expect(old.sync.push('request_complete_sync', { target_device_id: 'young' })).rejects.toMatchObject({
    reason: 'Another transfer is running. Try again when it has ended.',
  });
  await young.sync.push('cancel_sync', { reason: 'Changed my mind' });
  await soon(() => expect(young.sync.got('sync_cancelled')).toEqual([{ reason: 'Changed my mind' }]));
  await expect(publish(second, 1, 'a')).rejects.toMatchObject({ code: 'NOT_FOUND' });
});

it('gives the person time to agree, but notices soon when a device that has sent something before falls silent', async () => {
  await goOnline(server, await signIn(server, 'mara@mivra.example', 'old'));
  const young = await goOnline(server, await signIn(server, 'mara@mivra.example', 'young'));
  const cancelled = () => young.sync.got('sync_cancelled').map(({ reason }) => reason);
  for (const [wish, ends] of [
    [{}, ['Asked again']],
    [{ after: { id: 'a', created_at: '2024-01-01T00:00:00.000Z' } }, ['Asked again', 'The other device sent nothing']],
  ] as const) {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    await young.sync.push('request_complete_sync', { target_device_id: 'old', ...wish });
    vi.advanceTimersByTime(15_000);
    vi.useRealTimers();
    await young.sync.push('cancel_sync', { reason: 'Asked again' });
    await soon(() => expect(cancelled()).toEqual(ends));
  }
});

it('shows who is here to those who know them', async () => {
  const guest = await signIn(server, undefined, 'guest');
  const stranger = await signIn(server, undefined, 'stranger');
  const mara = await goOnline(server, await signIn(server, 'mara@mivra.example', 'mara'));
  const unknown = await goOnline(server, stranger);
  const here = await goOnline(server, guest);
  const joined = { friendId: guest.id, joins: { [guest.id]: { metas: [{ status: 'online', device: 'guest' }] } } };
  await soon(() => expect(mara.presence.got('presence_diff').at(-1)).toMatchObject(joined));
  expect(unknown.presence.got('presence_diff')).toEqual([]);

  await here.presence.push('update_status', { status: 'away' });
  await soon(() => expect(mara.presence.got('user_status_changed')).toEqual([{ userId: guest.id, status: 'away' }]));
  await guest.ask('POST', '/api/conversations', { type: 'direct', participants: [stranger.id] });
  await soon(() => expect(unknown.presence.got('presence_state').at(-1)?.[guest.id].metas).toMatchObject([{ status: 'away' }]));

  await request(server, 'POST', '/api/auth/logout', {}, guest.token);
  await soon(() => expect(mara.presence.got('presence_diff').at(-1)?.leaves).toHaveProperty(guest.id));
});
