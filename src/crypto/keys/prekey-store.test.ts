/*
 * Checks the two prekey stores against a database and the key store together: public halves are
 * rows, private ones sit in one JSON entry per kind. Every test opens its own database, but the
 * key store's entries outlive it and are removed one by one afterwards. Age is tested by moving
 * `clock.now`, without waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clock } from '@/platform/basics/clock';
import { secrets } from '@/platform/storage/secrets';
import { openDatabase } from '../../../test/open-database';
import { SIGNAL_KEYCHAIN } from '../constants';
import type { KeyPair } from '../signal/primitives';
import { SignalPreKeyStore, SignalSignedPreKeyStore } from './prekey-store';

const DAY = 86_400_000;
const pair = (seed: number): KeyPair => ({ pubKey: new Uint8Array(33).fill(seed), privKey: new Uint8Array(32).fill(seed) });
/**
 * The seed counts from 0 whatever the first number is: in `batch(1, 120)`, prekey 120 holds
 * `pair(119)`.
 */
const batch = (from: number, count: number) => Array.from({ length: count }, (_, i) => ({ keyId: from + i, keyPair: pair(i) }));
/**
 * Number-like keys of an object come in ascending order, so the lists compared with this need no
 * sorting.
 */
const keptPrivately = async (service: string) => Object.keys(JSON.parse((await secrets.read(service)) ?? '{}')).map(Number);

let device: Awaited<ReturnType<typeof openDatabase>>;
let prekeys: SignalPreKeyStore;
let signedPrekeys: SignalSignedPreKeyStore;

beforeEach(async () => {
  device = await openDatabase();
  prekeys = new SignalPreKeyStore(device.db);
  signedPrekeys = new SignalSignedPreKeyStore(device.db);
});

afterEach(async () => {
  vi.restoreAllMocks();
  for (const service of Object.values(SIGNAL_KEYCHAIN)) await secrets.remove(service);
  await device.close();
});

test('a one-time prekey opens one session: its private half goes, its number is never given out again', async () => {
  await prekeys.storePreKeys(batch(1, 120));
  expect(await prekeys.loadPreKey(120)).toEqual(pair(119));

  await prekeys.removePreKey(120);
  await expect(prekeys.loadPreKey(120)).rejects.toThrow('PreKey 120 private key not found in Keychain');
  await expect(prekeys.loadPreKey(121)).rejects.toMatchObject({ message: 'PreKey 121 not found', code: 'PREKEY_NOT_FOUND' });
  // The row stays when the private half goes. It keeps the highest number at 120, so the next
  // batch starts at 121.
  expect(await prekeys.containsPreKey(120)).toBe(true);
  expect(await prekeys.getAvailableCount()).toBe(119);
  expect(await prekeys.getMaxPrekeyId()).toBe(120);
  expect((await prekeys.getAvailablePreKeys()).map(({ keyId }) => keyId)).not.toContain(120);

  await prekeys.deleteAllPreKeys();
  expect(await prekeys.getMaxPrekeyId()).toBe(0);
  expect(await secrets.read(SIGNAL_KEYCHAIN.PREKEYS)).toBeNull();
});

test('a refill and keys used at the same moment lose nothing of each other, whoever built the stores', async () => {
  await prekeys.storePreKeys(batch(1, 20));
  // The removals go through stores of their own, so taking turns within one instance would not be
  // enough. Of 40 numbers, 37 must remain.
  await Promise.all([
    prekeys.storePreKeys(batch(21, 10)),
    ...[3, 4, 5].map((keyId) => new SignalPreKeyStore(device.db).removePreKey(keyId)),
    prekeys.storePreKeys(batch(31, 10)),
  ]);
  const expected = Array.from({ length: 40 }, (_, i) => i + 1).filter((keyId) => ![3, 4, 5].includes(keyId));
  expect(await keptPrivately(SIGNAL_KEYCHAIN.PREKEYS)).toEqual(expected);
  expect((await prekeys.getAvailablePreKeys()).map(({ keyId }) => keyId).sort((a, b) => a - b)).toEqual(expected);
});

test('a locked key store loses no key: what would write over the unread ones fails', async () => {
  await prekeys.storePreKeys(batch(1, 3));
  // A failed read must not pass for an empty entry: storing 4 to 6 would then wipe out 1 to 3.
  vi.spyOn(secrets, 'read').mockRejectedValue(new Error('locked'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await expect(prekeys.storePreKeys(batch(4, 3))).rejects.toThrow('locked');
  await expect(prekeys.loadPreKey(1)).rejects.toThrow('locked');
  // `keptPrivately` reads through the same `secrets.read`, so the real one has to be back first.
  vi.restoreAllMocks();
  expect(await keptPrivately(SIGNAL_KEYCHAIN.PREKEYS)).toEqual([1, 2, 3]);
});

test('a signed prekey is due after seven days and is kept for thirty', async () => {
  const now = Date.now();
  const signature = new Uint8Array(64).fill(7);
  // A negative age puts the clock ahead of `now`.
  const at = (age: number) => vi.spyOn(clock, 'now').mockReturnValue(now - age);
  expect(await signedPrekeys.needsRotation()).toBe(true);
  expect(await signedPrekeys.getNextSignedPreKeyId()).toBe(1);

  // Numbers and ages disagree on purpose: 2 is the newest and so the current one, while the next
  // number follows the highest, 3.
  for (const [keyId, days] of [
    [1, 40],
    [3, 20],
    [2, 1],
  ] as const) {
    at(days * DAY);
    await signedPrekeys.storeSignedPreKey(keyId, pair(keyId), signature);
  }
  at(0);
  expect(await signedPrekeys.getNextSignedPreKeyId()).toBe(4);
  expect(await signedPrekeys.getForUpload()).toMatchObject({ keyId: 2 });
  expect(await signedPrekeys.getCurrentSignedPreKey()).toEqual(pair(2));
  // Prekey 2 was made one day before `now`, so six days ahead it is exactly seven days old and
  // due; a millisecond earlier it is not.
  at(-6 * DAY + 1);
  expect(await signedPrekeys.needsRotation()).toBe(false);
  at(-6 * DAY);
  expect(await signedPrekeys.needsRotation()).toBe(true);

  at(0);
  // Only prekey 1, at 40 days, is past thirty; the ones of 20 days and 1 day stay.
  expect(await signedPrekeys.pruneOldSignedPreKeys()).toBe(1);
  expect(await signedPrekeys.pruneOldSignedPreKeys()).toBe(0);
  expect(await keptPrivately(SIGNAL_KEYCHAIN.SIGNED_PREKEY)).toEqual([2, 3]);
  await expect(signedPrekeys.loadSignedPreKey(1)).rejects.toMatchObject({ code: 'PREKEY_NOT_FOUND' });
});
