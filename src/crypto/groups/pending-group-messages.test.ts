/*
 * Runs the pending message store against an opened database, with a helper that builds messages by
 * age and another that reads back the waiting ids in list order. The clock stands still and both
 * tests share one database, so the first test empties its conversation before the second one fills
 * it.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { clock } from '@/platform/basics/clock';
import { openDatabase } from '../../../test/open-database';
import { type PendingGroupMessage, PendingGroupMessageStore } from './pending-group-messages';

const NOW = Date.parse('2026-03-01T12:00:00.000Z');
const WEEK = 604_800_000;

let device: Awaited<ReturnType<typeof openDatabase>>;
let queue: PendingGroupMessageStore;

beforeAll(async () => {
  device = await openDatabase();
  queue = new PendingGroupMessageStore(device.db);
  // With a moving clock, a message aged exactly one week would expire before the next enqueue.
  vi.spyOn(clock, 'now').mockReturnValue(NOW);
});
afterAll(() => device.close());

const message = (id: string, { age = 0, ...rest }: Partial<PendingGroupMessage> & { age?: number } = {}): PendingGroupMessage => ({
  id,
  conversationId: 'team',
  senderUserId: 'bo',
  senderDeviceId: 'phone',
  senderKeyId: 1,
  iteration: 0,
  groupEpoch: 1,
  ciphertext: 'AA==',
  signature: 'AA==',
  payload: { id },
  receivedAt: new Date(NOW - age).toISOString(),
  ...rest,
});
const waiting = async (deviceId = 'phone') => (await queue.listForSender('team', 'bo', deviceId)).map(({ id }) => id);

test('messages wait in the order of their encryption, a week at most; repeating one changes nothing', async () => {
  await queue.enqueue(message('ninth', { iteration: 9 }));
  await queue.enqueue(message('stale', { iteration: 1, age: WEEK + 1 }));
  await queue.enqueue(message('ninth', { iteration: 2 }));
  // Expiry runs before an insert, so `stale` got in although it was too old. The repeated `ninth`
  // returned before expiry ran, and its iteration stays 9.
  expect(await waiting()).toEqual(['stale', 'ninth']);
  await queue.enqueue(message('on the edge', { iteration: 3, age: WEEK }));
  await Promise.all([1, 2].map(() => queue.enqueue(message('fifth', { iteration: 5 }))));
  expect(await waiting()).toEqual(['on the edge', 'fifth', 'ninth']);
  await queue.deleteByIds([]);
  await queue.deleteByIds(['on the edge', 'fifth']);
  expect(await queue.listForSender('team', 'bo', 'phone')).toEqual([message('ninth', { iteration: 9 })]);
  await queue.deleteForConversation('team');
});

test('a device that floods the queue pushes out its own earliest messages only', async () => {
  await queue.enqueue(message('other', { senderDeviceId: 'laptop', age: 1000 }));
  for (let n = 0; n < 202; n++) await queue.enqueue(message(`m${n}`, { iteration: n, age: 500 - n }));
  const left = await waiting();
  // Room is made before inserting: with 200 waiting, m200 drops m0 and m201 drops m1.
  expect([left.length, left[0], left.at(-1)]).toEqual([200, 'm2', 'm201']);
  expect(await waiting('laptop')).toEqual(['other']);
});
