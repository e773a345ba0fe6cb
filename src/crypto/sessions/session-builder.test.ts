/*
 * Checks how device ids and addresses are read, and then how sessions with another person's
 * devices are built, kept and removed. The first part needs no server. The second runs three
 * devices of two people against a started one, and its tests share a single service, its device
 * cache and the sessions in the phone's database, so they depend on their order.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { apiClient } from '@/api/requests/api-client';
import { clock, wait } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { type EncryptedDevice, encryptedDevice } from '../../../test/encrypted-device';
import { deviceIdToNumeric, parseSignalAddress } from './device-address';
import { SessionBuilderService } from './session-builder';

// Digits are taken as a number, leading zeros dropped, and an empty id is 1. Other text is hashed,
// and the exact value is pinned so that a changed hash is noticed.
test.each([
  ['123', 123],
  ['0123', 123],
  ['', 1],
  ['abc', 193485963],
  ['2147483646', 2147483646],
])('the device %j has the number %i', (deviceId, number) => {
  expect(deviceIdToNumeric(deviceId)).toBe(number);
});

test('a device id that is no number in range is hashed to one', () => {
  // 2147483646 is the highest id taken as it stands: one more is hashed already, though a hash may
  // be as high as 2147483647. Zero is out of range too, however it's written.
  for (const deviceId of ['0', '000', '2147483647', '99999999999999999999', '12a', 'ü', 'a4f1-77'.repeat(9)]) {
    const number = deviceIdToNumeric(deviceId);
    expect(number).not.toBe(Number(deviceId));
    expect(Number.isInteger(number) && number >= 1 && number <= 2147483647).toBe(true);
  }
});

// A bound device wins over the one in the address. Without it, the part after the last dot or the
// colon counts. A dot at the very start doesn't end a name, so ".7" stays whole and still yields
// device 7.
test.each([
  ['user.7', '42', 'user', '42'],
  ['user', '42', 'user', '42'],
  ['first.last.7', '42', 'first.last', '42'],
  ['user.7', undefined, 'user', '7'],
  ['user:7', undefined, 'user', '7'],
  ['.7', undefined, '.7', '7'],
  [undefined, '42', '', '42'],
])('the address %j bound to %j', (identifier, bound, userId, deviceId) => {
  expect(parseSignalAddress(identifier, bound)).toEqual({ userId, deviceId });
});

describe('with a friend who has two devices', () => {
  let server: RunningServer;
  let phone: EncryptedDevice;
  let friend: EncryptedDevice;
  let tablet: EncryptedDevice;
  let sessions: SessionBuilderService;
  // Must be read before the spy is set. Afterwards it would be the spy itself, and a fake that
  // passes requests on would call itself without end.
  const straight = apiClient.get;
  const get = vi.spyOn(apiClient, 'get');

  beforeAll(async () => {
    for (const channel of ['warn', 'error'] as const) vi.spyOn(console, channel).mockImplementation(() => {});
    server = await startServer();
    settings.serverUrl = server.url;
    const [one, two] = server.people.map(({ email }) => email) as [string, string];
    // Friend and tablet share the second address, so they are two devices of one person.
    [phone, friend, tablet] = [
      await encryptedDevice(server, one, 'phone'),
      await encryptedDevice(server, two, 'friend'),
      await encryptedDevice(server, two, 'tablet'),
    ];
    sessions = new SessionBuilderService(phone.db);
  });
  afterAll(async () => {
    for (const device of [phone, friend, tablet]) await device.close();
    await server.close();
    vi.restoreAllMocks();
  });

  test('of many devices without a session the keys of 25 at most are asked for at a time', async () => {
    let [asking, most] = [0, 0];
    // Counts the requests under way and remembers the peak. The short wait lets them overlap;
    // without it the peak would say little about the limit.
    get.mockImplementation(async () => {
      most = Math.max(most, ++asking);
      await wait(1);
      asking--;
      throw new Error('nobody there');
    });
    const strangers = Array.from({ length: 60 }, (_, at) => ({ userId: 'stranger', deviceId: `${at + 1}` }));
    const results = await phone.on(() => sessions.encryptForDevices(strangers, new Uint8Array(8)));
    // The later tests need real answers again, while calls are still to be counted.
    get.mockReset().mockImplementation(straight);
    // Sixty failures come back as sixty results: one device that can't be reached doesn't reject
    // the whole call.
    expect([most, results.filter((result) => result instanceof Error).length]).toEqual([25, 60]);
  });

  test('their devices are asked for every two minutes at most', async () => {
    const ask = async () => (await phone.on(() => sessions.getCachedDevices(friend.userId))).map(({ deviceId }) => deviceId);
    // Clears only the count of calls; requests still reach the server.
    get.mockClear();
    expect([await ask(), await ask()]).toEqual([
      ['friend', 'tablet'],
      ['friend', 'tablet'],
    ]);
    expect(get).toHaveBeenCalledTimes(1);
    const now = Date.now();
    // One millisecond past the two minutes, so the remembered list is too old.
    const later = vi.spyOn(clock, 'now').mockReturnValue(now + 120_001);
    await ask();
    expect(get).toHaveBeenCalledTimes(2);
    later.mockRestore();
    // The clock is back by now and no time has passed, so only this call can explain the third
    // request.
    sessions.invalidateDeviceCache(friend.userId);
    await ask();
    expect(get).toHaveBeenCalledTimes(3);
  });

  test('a device without published keys is left out', async () => {
    // Only the tablet's key bundle is missing. The list of devices still names it, so leaving it
    // out is up to the service.
    get.mockImplementation((async (url: string) => {
      if (url.includes('/bundle/') && url.endsWith('tablet')) throw Object.assign(new Error('not found'), { response: { status: 404 } });
      return straight(url);
    }) as never);
    const ensured = await phone.on(() => sessions.ensureSessionsWithUser(friend.userId));
    expect(ensured).toEqual([{ userId: friend.userId, deviceId: 'friend', hasSession: true }]);
    // Asked for by name, the same device is an error instead of being skipped, and no half-built
    // session stays behind.
    await expect(phone.on(() => sessions.buildSession(friend.userId, 'tablet'))).rejects.toMatchObject({ code: 'SESSION_BUILD_FAILED' });
    expect(await sessions.hasSession(friend.userId, 'tablet')).toBe(false);
    get.mockRestore();
  });

  // Uses the session with "friend" that the test before has built.
  test('the pending prekey goes out until it is cleared', async () => {
    const cipher = sessions.getSessionCipher(friend.userId, 'friend');
    const write = async () => (await cipher.encrypt(new Uint8Array(1))).type;
    // Type 3 carries the prekey, and sending once doesn't end that. Only after clearing does a
    // message go out as type 1.
    expect([await write(), await write()]).toEqual([3, 3]);
    expect(await sessions.clearPendingPreKey(friend.userId, 'friend')).toBe(true);
    // The second clearing finds nothing pending and answers false, as it does for a device without
    // a session.
    expect([await write(), await sessions.clearPendingPreKey(friend.userId, 'friend')]).toEqual([1, false]);
    expect(await sessions.clearPendingPreKey(friend.userId, 'unknown')).toBe(false);
  });

  test('a rebuilt session keeps the former one; a deleted one is gone for everyone', async () => {
    await phone.on(() => sessions.rebuildSession(friend.userId, 'friend'));
    const store = sessions.createProtocolStore(sessions.normalizeDeviceId('friend'));
    const record = sessions.parseSessionRecord(await store.loadSession(friend.userId));
    // A session is open while "closed" is -1. The former one comes first and is closed, the new
    // one second and open.
    expect(Object.values(record?.sessions ?? {}).map(({ indexInfo }) => indexInfo.closed === -1)).toEqual([false, true]);
    // Deleted through another instance, so the shared service would fail here if it went by a
    // session of its own memory.
    await new SessionBuilderService(phone.db).deleteSession(friend.userId, 'friend');
    expect(await sessions.hasSession(friend.userId, 'friend')).toBe(false);
    // The real request method was restored earlier, so the tablet's keys are found this time and
    // both devices get a session.
    await phone.on(() => sessions.ensureSessionsWithUser(friend.userId));
    expect(await sessions.getSessionDeviceIds(friend.userId)).toHaveLength(2);
    await sessions.deleteAllSessionsWithUser(friend.userId);
    expect(await sessions.getSessionDeviceIds(friend.userId)).toEqual([]);
  });
});
