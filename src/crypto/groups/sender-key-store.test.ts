/*
 * Runs the store against a real test database, and `withSenderKey` and `findSenderKey` on plain
 * records. The tests with the store share one database, opened once and emptied before each test,
 * so none may count on rows of an earlier one. What `withSenderKey` builds goes into the store as
 * text, and the search by number parses it again.
 */
import { eq } from 'drizzle-orm';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { signalSenderKeys } from '@/data/schema/keys';
import { openDatabase } from '../../../test/open-database';
import { GroupEpochStore } from './group-epoch-store';
import { findSenderKey, type SenderKeyRecord, type StoredSenderKey, withSenderKey } from './sender-key-record';
import { SignalSenderKeyStore } from './sender-key-store';

/**
 * The epoch decides whether a key counts as late, so tests on order must set it. Both key texts
 * are placeholders: nothing here decrypts with them.
 */
const key = (senderKeyId: number, groupEpoch = 1, iteration = 0): StoredSenderKey => ({
  senderKeyId,
  chainKey: 'AA==',
  publicSigningKey: 'AA==',
  iteration,
  groupEpoch,
});
const phone = { conversationId: 'team', senderUserId: 'bo', senderDeviceId: 'phone' };
const laptop = { ...phone, senderDeviceId: 'laptop' };

let device: Awaited<ReturnType<typeof openDatabase>>;
let store: SignalSenderKeyStore;

beforeAll(async () => {
  device = await openDatabase();
  store = new SignalSenderKeyStore(device.db);
});
beforeEach(() => store.deleteAllSenderKeys());
afterAll(() => device.close());

test('two first writes at once leave one key for the device, one epoch for the conversation', async () => {
  const epochs = new GroupEpochStore(device.db);
  // All six writes start before any is awaited, so several can find no row to update. The counts
  // below hold only if the losers of that race end up updating the winner's row.
  await Promise.all([
    ...[1, 2, 3].map((id) => store.storeSenderKey(phone, key(id))),
    ...[4, 5, 5].map((epoch) => epochs.setEpoch('team', epoch)),
  ]);
  expect(await store.getAllSenderKeys()).toHaveLength(1);
  // A lower epoch replaces a higher one, 3 after 5, and a conversation without an epoch reads as
  // 0.
  await epochs.setEpoch('team', 3);
  expect(await epochs.getEpoch('team')).toBe(3);
  expect(await epochs.getEpoch('elsewhere')).toBe(0);
});

test('a key is found by its number among current and former ones, and goes with its owner', async () => {
  await store.storeSenderKey(phone, withSenderKey(key(42), key(43, 2)));
  // An id stored as text is still found, since stored ids go through `Number`. The id that is
  // asked for gets no such help: '42' as text fails `Number.isFinite` and finds nothing.
  await store.storeSenderKey(laptop, { ...key(0), senderKeyId: '42' as never });
  await store.storeSenderKey({ ...phone, conversationId: 'family' }, key(42));
  await store.storeSenderKey({ ...phone, senderDeviceId: 'broken' }, key(42));
  // A state that doesn't parse only drops its own device from the answer; the search over the
  // others goes on.
  await device.db.update(signalSenderKeys).set({ senderKeyState: '{' }).where(eq(signalSenderKeys.senderDeviceId, 'broken'));

  expect((await store.getSenderDeviceIdsBySenderKeyId('team', 'bo', 42)).sort()).toEqual(['laptop', 'phone']);
  expect(await store.getSenderDeviceIdsBySenderKeyId('team', 'bo', '42' as never)).toEqual([]);
  await store.deleteSenderKeysForUser('team', 'bo');
  expect(await store.containsSenderKey(phone)).toBe(false);
  expect(await store.containsSenderKey({ ...phone, conversationId: 'family' })).toBe(true);
});

test('a new key leaves the former ones in place, so that unread messages still open', () => {
  let record: SenderKeyRecord | undefined;
  // The current key and 20 former ones are kept: after 23 keys these are 23 and 22 down to 3, so 2
  // is gone.
  for (let id = 1; id <= 23; id++) record = withSenderKey(record, key(id, id));
  expect(record).toMatchObject({ senderKeyId: 23 });
  expect([2, 3, 22].map((id) => findSenderKey(record, id)?.senderKeyId)).toEqual([undefined, 3, 22]);

  // a key that moved on stays where it is; one that comes late doesn't become the current one
  record = withSenderKey(record, key(5, 5, 12));
  // Epoch 4 is below the current key's 23, so 99 goes in right behind it. That makes 22 keys, and
  // the oldest, 3, drops out.
  record = withSenderKey(record, key(99, 4));
  expect(record).toMatchObject({ senderKeyId: 23 });
  expect(findSenderKey(record, 5)?.iteration).toBe(12);
  expect(findSenderKey(record, 99)).toBeDefined();
});
