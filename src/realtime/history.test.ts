/*
 * Starts a real server and two devices of one person, fills the old one with 620 messages and lets
 * the young one request them. The transfer is broken twice on the way, and at the end the tables
 * of both devices are compared. Each test gets fresh devices, since both are closed afterwards,
 * before the server.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { messageLinks, messageMedia } from '@/data/schema/messages';
import { newId } from '@/platform/ids';
import { settings } from '@/platform/settings';
import { type RunningServer, startServer } from '../../server/start';
import { soon } from '../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../test/chatting-device';

let server: RunningServer;
let old: ChattingDevice;
let young: ChattingDevice;
const MARA = 'mara@mivra.example';

beforeEach(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  old = await chattingDevice(server, MARA, 'old-phone');
  young = await chattingDevice(server, MARA, 'new-laptop');
  for (const device of [old, young]) device.goOnline();
  for (const device of [old, young]) await soon(() => expect(device.connection.getState().isConnected).toBe(true));
});
afterEach(async () => {
  await Promise.all([old.close(), young.close()]);
  await server.close();
});

/**
 * Minutes beyond 59 run over into hours: at(900) is 15:00 on the same day.
 */
const at = (minute: number) => new Date(Date.UTC(2024, 0, 1, 0, minute)).toISOString();
/**
 * Number 8 becomes m-0008 in "even", from jonas, at minute 1. Seven records in a row share a time,
 * so time alone doesn't order them, while the padded ids sort as the numbers do.
 */
const record = (n: number, more: object = {}) => ({
  id: `m-${String(n).padStart(4, '0')}`,
  conversationId: n % 2 ? 'odd' : 'even',
  senderId: n % 3 ? 'jonas' : old.userId,
  content: `secret number ${n}`,
  createdAt: at(Math.floor(n / 7)),
  updatedAt: at(Math.floor(n / 7)),
  ...more,
});

const state = () => young.listener.others.receiver.state.getState();
const pull = () => young.on(() => young.listener.others.receiver.request('old-phone'));
const rows = (device: ChattingDevice) =>
  device.powerSync.getAll('SELECT id, content, created_at, status, sender_id, is_pinned, reply_preview FROM messages ORDER BY id');

test('a history moves over sealed, goes on after each broken connection, and both devices hold the same', async () => {
  await old.device.messages.upsertMany(Array.from({ length: 620 }, (_, n) => record(n)));
  // Takes the id of a record stored above, so the total stays 620 while one row has a pin and a
  // preview to carry over.
  await old.device.messages.upsertMany([record(5, { isPinned: true, pinnedAt: at(900), replyPreview: 'secret quote' })]);
  const metadata = { e2eeAttachment: { key: 'secret key' } };
  await old.device.messages.addMediaToMessage('m-0008', 'even', [
    { id: 'photo', name: 'lake.jpg', type: 'image/jpeg', size: 9, url: 'https://files.example/1', metadata },
  ]);
  await old.device.messages.createMessageLink({
    id: newId(),
    messageId: 'm-0008',
    conversationId: 'even',
    url: 'https://lake.example',
    title: 'secret lake',
    createdAt: at(1),
  });

  await pull();
  // At 100 messages only the young device goes offline for 300 ms; at 300 the server drops its
  // sockets. Each break waits for its count, so it falls after real progress.
  for (const [reached, who] of [
    [100, 'young'],
    [300, 'both'],
  ] as const) {
    await soon(() => expect(state().totalMessages).toBeGreaterThanOrEqual(reached));
    if (who === 'both') server.controls.dropSockets();
    else {
      young.goOffline();
      await new Promise((done) => setTimeout(done, 300));
      young.goOnline();
    }
  }
  await soon(() => expect(state()).toMatchObject({ isComplete: true, isSyncing: false, error: null, unreadable: 0 }));
  // A message sent again after a break must not be counted twice, or the total would pass 620.
  expect(state()).toMatchObject({ totalMessages: 620, expectedMessages: 620 });
  expect(await rows(young)).toEqual(await rows(old));
  expect(await young.db.select().from(messageMedia)).toEqual(await old.db.select().from(messageMedia));
  expect(await young.db.select().from(messageLinks)).toMatchObject([{ title: 'secret lake', messageId: 'm-0008' }]);
}, 60_000);
