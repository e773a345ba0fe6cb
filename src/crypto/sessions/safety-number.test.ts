/*
 * Checks the number that two people compare against a server started for the run, with real
 * devices signed in to it. The tests build on each other: the first one publishes the keys that
 * the later ones need, and each leaves its identities and marks behind in the databases. They must
 * therefore run in this order.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { apiClient } from '@/api/requests/api-client';
import { signalDeviceKeys } from '@/data/schema/keys';
import { settings } from '@/platform/basics/settings';
import { toBase64 } from '@/platform/crypto/base64';
import { secrets } from '@/platform/storage/secrets';
import { type RunningServer, startServer } from '../../../server/start';
import { type SignedInDevice, signedInDevice } from '../../../test/signed-in-device';
import { SIGNAL_KEYCHAIN } from '../constants';
import { KeyGenerationService } from '../keys/key-generation';
import { registerKeys } from '../keys/register-keys';
import { EncryptionService } from './encryption-service';
import { type SafetyNumber, SafetyNumberService } from './safety-number';

let server: RunningServer;
/**
 * Destructured from an empty list, both may be undefined as far as the types know. Hence the guard
 * that opens each test.
 */
let [mara, jonas]: SignedInDevice[] = [];

beforeAll(async () => {
  server = await startServer();
  settings.serverUrl = server.url;
  mara = await signedInDevice(server, 'mara@mivra.example', 'phone');
  jonas = await signedInDevice(server, 'jonas@mivra.example', 'laptop');
});
afterAll(async () => {
  await mara?.close();
  await jonas?.close();
  await server.close();
});
// The last test replaces the request method and console.warn. Without this, a test added after it
// would still get the fakes.
afterEach(() => void vi.restoreAllMocks());

/**
 * Each call gives the device another identity and publishes it, which is how the tests below make
 * a number change.
 */
const newKeys = ({ db, deviceId, on }: SignedInDevice) =>
  on(async () => {
    const keys = new KeyGenerationService(db);
    await keys.clearAndRegenerateKeys();
    await registerKeys(keys, deviceId);
  });
/**
 * A new service for each look, so that nothing remembered by an earlier instance can decide the
 * number.
 */
const numberSeenBy = ({ db, userId, deviceId, on }: SignedInDevice, other: SignedInDevice) =>
  on(() => new EncryptionService(db, userId, deviceId).getSafetyNumber(other.userId));

test('two people see the same number, which covers all their devices, until one of these has another identity', async () => {
  if (!mara || !jonas) throw new Error('nobody is signed in');
  await newKeys(mara);
  // Has to come before jonas gets keys: it shows that somebody without any published device leads
  // to an error, not to a number.
  await expect(numberSeenBy(mara, jonas)).rejects.toMatchObject({ code: 'NO_RECIPIENT_DEVICES' });
  await newKeys(jonas);
  const seen = new Set<string>();
  // Passes when all the given devices see one number of 60 digits that no earlier call has seen. A
  // missing number becomes an empty text, which the pattern refuses.
  const isTheSameForBoth = async (...devices: SignedInDevice[]) => {
    const digits = new Set<string>();
    for (const device of devices) {
      // Goes by the user, not by the device, so mara's tablet looks at jonas just as her phone
      // does.
      const other = device.userId === mara?.userId ? jonas : mara;
      digits.add((await numberSeenBy(device, other as SignedInDevice))?.digits ?? '');
    }
    const [number = ''] = digits;
    expect([digits.size, number]).toEqual([1, expect.stringMatching(/^\d{60}$/)]);
    expect(seen).not.toContain(number);
    seen.add(number);
  };
  await isTheSameForBoth(mara, jonas);
  await newKeys(jonas);
  await isTheSameForBoth(mara, jonas);
  // The same address as the phone's, so this is a second device of mara's. Its identity enters the
  // number on both sides.
  const tablet = await signedInDevice(server, 'mara@mivra.example', 'tablet');
  await newKeys(tablet);
  await isTheSameForBoth(mara, jonas, tablet);
  await newKeys(tablet);
  await isTheSameForBoth(jonas, mara, tablet);
  await tablet.close();
});

test('whoever restores their keys on a new phone keeps their number, and the mark that it was compared', async () => {
  if (!mara || !jonas) throw new Error('nobody is signed in');
  const service = new EncryptionService(mara.db, mara.userId, mara.deviceId);
  // Keeps one service but asks anew each time, so the mark has to be found again after jonas's new
  // phone has appeared.
  const look = () => mara?.on(() => service.getSafetyNumber(jonas?.userId ?? '')) as Promise<SafetyNumber>;
  const number = await look();
  expect(await mara.on(() => service.setUserVerified(jonas?.userId ?? '', number, true))).toBe(true);

  const phone = await signedInDevice(server, 'jonas@mivra.example', 'new-phone');
  // Copies the key material from the old device's keychain to the new one's. Each read and write
  // runs within its own device.
  for (const name of Object.values(SIGNAL_KEYCHAIN)) {
    const key = await jonas.on(() => secrets.read(name));
    await phone.on(() => secrets.write(name, name, key ?? ''));
  }
  await phone.on(async () => {
    const keys = new KeyGenerationService(phone.db);
    // Unlike newKeys, this has to keep the copied identity. With a fresh one the digits below
    // would differ.
    await keys.rebuildAfterReinstall();
    await registerKeys(keys, phone.deviceId);
  });
  // Jonas now has two devices with one key, and equal keys are hashed once, so the digits stay.
  // The mark holds only if each of his devices counts as verified, the new one included.
  expect(await look()).toMatchObject({ digits: number.digits, isVerified: true });
  expect((await numberSeenBy(phone, mara))?.digits).toBe(number.digits);
  await phone.close();
});

test('only the identities behind the number on the screen are marked', async () => {
  if (!mara || !jonas) throw new Error('nobody is signed in');
  const service = new EncryptionService(mara.db, mara.userId, mara.deviceId);
  const { on } = mara;
  const { userId } = jonas;
  const look = () => on(() => service.getSafetyNumber(userId)) as Promise<SafetyNumber>;
  // Taken before jonas changes his keys, so this stands for a screen that has gone stale.
  const shown = await look();
  await newKeys(jonas);
  const changed = await look();
  // The identities in the old number no longer equal those that messages go to, so the answer is
  // false and the next look finds no mark.
  expect(await on(() => service.setUserVerified(userId, shown, true))).toBe(false);
  expect(await look()).toMatchObject({ digits: changed.digits, isVerified: false });
  expect(await on(() => service.setUserVerified(userId, changed, true))).toBe(true);
  expect(await look()).toMatchObject({ digits: changed.digits, isVerified: true });
  // A mark belongs to an identity, not to the person: another new key loses it.
  await newKeys(jonas);
  expect(await look()).toMatchObject({ isVerified: false });
});

test('the synced key is taken in any form of bytes, and the server asked only without a whole one', async () => {
  if (!mara || !jonas) throw new Error('nobody is signed in');
  const { db, userId, deviceId } = jonas;
  const service = new SafetyNumberService(db, userId);
  // 33 bytes is the one length that isValidIdentityKey accepts.
  const key = new Uint8Array(33).fill(9);
  for (const form of [
    toBase64(key),
    key,
    key.buffer,
    { type: 'Buffer', data: [...key] },
    { __type: 'Uint8Array', data: toBase64(key) },
    { ...key },
  ])
    expect(service.toArrayBuffer(form)).toEqual(key);
  // A bare array is refused, although one under "data" is taken. An empty object holds no numbers,
  // and text that can't be decoded gives undefined instead of throwing.
  for (const none of [undefined, null, 7, true, [...key], {}, 'not base64']) expect(service.toArrayBuffer(none)).toBeUndefined();

  // With the server out of reach, a key can only come from the local row.
  const get = vi.spyOn(apiClient, 'get').mockRejectedValue(new Error('offline'));
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const row = { id: '1', userId, deviceId, registrationId: 1, identityKeyPublic: toBase64(key), createdAt: '', updatedAt: '' };
  await db.insert(signalDeviceKeys).values(row);
  expect(await service.getRemoteIdentityKey(userId, deviceId)).toEqual(key);
  expect(get).not.toHaveBeenCalled();
  // Without its first byte the key has 32, so the local copy no longer counts and the server is
  // tried. That fails, which leaves one warning and no key.
  await db.update(signalDeviceKeys).set({ identityKeyPublic: toBase64(key.slice(1)) });
  expect(await service.getRemoteIdentityKey(userId, deviceId)).toBeUndefined();
  expect(warn).toHaveBeenCalledOnce();
});
