/*
 * Takes one session store through a full life on a single database that is opened before the test
 * and closed after it. The steps build on each other: the export made while three sessions exist
 * is what the import brings back once the table is empty.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { clock } from '@/platform/basics/clock';
import { openDatabase } from '../../../test/open-database';
import { SignalSessionStore } from './session-store';

let device: Awaited<ReturnType<typeof openDatabase>>;
let store: SignalSessionStore;

beforeAll(async () => {
  device = await openDatabase();
  store = new SignalSessionStore(device.db);
});
afterAll(() => device.close());

test('one session for each device: stored, replaced, exported, brought back and deleted', async () => {
  // A record that is text already, though it looks like JSON, must come back as the same string
  // and not as a parsed object.
  const record = '{"sessions":{"\u0005é":{}},"version":"v1"}';
  expect(await store.loadSession({ userId: 'bo', deviceId: '7' })).toBeUndefined();
  await store.storeSession({ userId: 'bo', deviceId: '7' }, 'older');
  // Loading goes by address alone, so a clock set back to 0 must not bring 'older' back.
  vi.spyOn(clock, 'now').mockReturnValue(0);
  await store.storeSession({ userId: 'bo', deviceId: '7' }, record);
  await store.storeSession({ userId: 'bo', deviceId: '8' }, { key: new Uint8Array([1, 2, 3]), buffer: new Uint8Array([1, 2, 3]).buffer });
  await store.storeSession({ userId: 'cy', deviceId: '7' }, 'other');
  vi.restoreAllMocks();

  expect(await store.loadSession({ userId: 'bo', deviceId: '7' })).toBe(record);
  expect(await store.loadSession({ userId: 'bo', deviceId: '8' })).toEqual({
    key: new Uint8Array([1, 2, 3]),
    buffer: new Uint8Array([1, 2, 3]).buffer,
  });
  // Four writes leave three rows, since the second one for bo's device 7 replaced the first.
  expect(await store.getSessionCount()).toBe(3);
  const exported = await store.getAllSessions();
  // The bytes 1, 2, 3 are AQID in base64; the tag tells reading which binary type to restore.
  expect(exported.find((session) => session.recipientDeviceId === '8')?.sessionState).toBe(
    '{"key":{"__type":"Uint8Array","data":"AQID"},"buffer":{"__type":"ArrayBuffer","data":"AQID"}}',
  );

  await store.deleteAllSessionsForUser('bo');
  expect(await store.getSessionDeviceIds('bo')).toEqual([]);
  expect(await store.containsSession({ userId: 'cy', deviceId: '7' })).toBe(true);
  // The import only inserts, so cy's remaining row has to go first.
  await store.deleteAllSessions();
  await store.importSessions(exported);
  expect(await store.getAllSessions()).toEqual(exported);
});
