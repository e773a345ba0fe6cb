/*
 * Follows identities through the key store and the database: this device's own key pair and
 * registration id, and the trust given to the identities of others. Each test gets a fresh
 * database, but the key store lies outside it, so its entry is removed after each test. The trust
 * tests rely on the order of calls, since `saveIdentity` decides by what is already recorded for
 * the person. The last one reads the same records through `TrustedIdentities`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { toBase64 } from '@/platform/crypto/base64';
import { secrets } from '@/platform/storage/secrets';
import { openDatabase } from '../../../test/open-database';
import { SIGNAL_KEYCHAIN } from '../constants';
import { SignalIdentityKeyStore } from './identity-key-store';
import { TrustedIdentities } from './trusted-identities';

const { IDENTITY_KEY } = SIGNAL_KEYCHAIN;
const bytes = (length: number, value = 5) => new Uint8Array(length).fill(value);
/**
 * These are the only lengths the store accepts: 33 bytes for the public key, 32 for the private
 * one.
 */
const pair = { pubKey: bytes(33), privKey: bytes(32) };

let device: Awaited<ReturnType<typeof openDatabase>>;
let store: SignalIdentityKeyStore;

beforeEach(async () => {
  device = await openDatabase();
  store = new SignalIdentityKeyStore(device.db);
});

afterEach(async () => {
  vi.restoreAllMocks();
  await secrets.remove(IDENTITY_KEY);
  await device.close();
});

test('the identity comes back as it was saved; keys of a wrong length are refused before anything is written', async () => {
  await expect(store.getIdentityKeyPair()).rejects.toMatchObject({ code: 'IDENTITY_KEY_NOT_FOUND' });
  await expect(store.getLocalRegistrationId()).rejects.toMatchObject({ code: 'REGISTRATION_ID_NOT_FOUND' });
  // The check comes before both writes, so the key store still has no entry afterwards.
  await expect(store.saveLocalIdentity({ ...pair, pubKey: bytes(32) }, 1)).rejects.toThrow('Cannot save invalid public key length: 32');
  expect(await store.hasLocalIdentity()).toBe(false);

  await store.saveLocalIdentity(pair, 41);
  // Saving again overwrites the key store entry and updates the one local row, so 42 has replaced
  // 41 in both places.
  await store.saveLocalIdentity(pair, 42);
  expect(await store.getIdentityKeyPair()).toEqual(pair);
  expect(await store.getLocalRegistrationId()).toBe(42);
  expect(await store.getRegistrationIdFromKeychain()).toBe(42);

  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Both keys are one byte short. The private one is checked first, so the error names its 31
  // bytes and not the public key's 32.
  await secrets.write(IDENTITY_KEY, IDENTITY_KEY, JSON.stringify({ pubKey: toBase64(bytes(32)), privKey: toBase64(bytes(31)) }));
  await expect(store.getIdentityKeyPair()).rejects.toThrow('Invalid private key length: 31');
});

// The value goes through `Number`: null becomes 0, which is finite and counts as an id, while
// 'none' becomes NaN and gives nothing. An undefined id is left out of the JSON altogether and
// ends the same way.
test.each([
  ['42', 42],
  [null, 0],
  ['none', undefined],
  [undefined, undefined],
])('a registration id kept as %j is read as %j', async (registrationId, expected) => {
  await secrets.write(IDENTITY_KEY, IDENTITY_KEY, JSON.stringify({ registrationId }));
  expect(await store.getRegistrationIdFromKeychain()).toBe(expected);
});

// Both calls must pass the failure on. Answering "none" instead could lead a caller to make a new
// identity over the existing one.
test('a locked key store is not taken for one without an identity', async () => {
  vi.spyOn(secrets, 'read').mockRejectedValue(new Error('locked'));
  await expect(store.hasLocalIdentity()).rejects.toThrow('locked');
  await expect(store.getRegistrationIdFromKeychain()).rejects.toThrow('locked');
});

test('a known key on a new device raises no question, another one does', async () => {
  const [key, another] = [bytes(33, 1), bytes(33, 2)];
  await store.saveIdentity('bo', '7', key);
  // Has to come before the next two saves: device 8 copies its trust from the row with the same
  // fingerprint, and device 9 needs agreement only because somebody has been compared by then.
  await store.setVerified('bo', '7', true);
  await store.saveIdentity('bo', '8', key);
  await store.saveIdentity('bo', '9', another);
  const known = await store.getKnownIdentities(['bo']);
  expect(known.map(({ deviceId, trustLevel, needsAgreement }) => [deviceId, trustLevel, needsAgreement]).sort()).toEqual([
    ['7', 'verified', false],
    ['8', 'verified', false],
    ['9', 'unverified', true],
  ]);
});

test('the first identity of a device is trusted; a new one has to be accepted and costs the "verified" mark', async () => {
  const [first, second] = [bytes(33, 1), bytes(33, 2)];
  expect(await store.isTrustedIdentity('bo', '7', first)).toBe(true);
  // Asking whether an identity is trusted records nothing, so the device is still unknown.
  expect(await store.getTrustState('bo', '7')).toBeUndefined();
  // Only updates an existing row; for a device that was never saved it changes nothing and creates
  // nothing.
  await store.setVerified('bo', '7', true);
  expect(await store.getTrustState('bo', '7')).toBeUndefined();

  expect(await store.saveIdentity('bo', '7', first)).toBe(false);
  await store.setVerified('bo', '7', true);
  // The same fingerprint returns early without a write, so the mark from the line before survives.
  expect(await store.saveIdentity('bo', '7', first)).toBe(false);
  expect(await store.isTrustedIdentity('bo', '7', second)).toBe(false);
  expect(await store.getTrustState('bo', '7')).toMatchObject({ trustLevel: 'verified', verifiedAt: expect.any(String) });

  // True means that the device was known under another identity. The save replaces the fingerprint
  // in the same row, which is why the second key is trusted from here on.
  expect(await store.saveIdentity('bo', '7', second)).toBe(true);
  expect(await store.isTrustedIdentity('bo', '7', second)).toBe(true);
  expect(await store.getTrustState('bo', '7')).toMatchObject({
    trustLevel: 'unverified',
    verifiedAt: null,
    fingerprint: store.computeFingerprint(second),
  });
});

test('a text names its readers only where the person has compared numbers with all of them', async () => {
  const readers = (...ids: string[]) => new TrustedIdentities(store, 'me').readersAmong(() => ids);
  // The index fills the key bytes, so each person has a different fingerprint: 0 for 'me', 1 for
  // 'bo', 2 for 'cy'.
  for (const [at, id] of ['me', 'bo', 'cy'].entries()) await store.saveIdentity(id, '7', bytes(33, at));
  expect(await readers('me', 'bo')).toBeUndefined();
  for (const id of ['me', 'bo']) await store.setVerified(id, '7', true);
  // The writer's own fingerprint isn't among the names, only that of 'bo'.
  expect(await readers('me', 'bo')).toEqual([store.computeFingerprint(bytes(33, 1))]);
  // Whoever was never compared reads on with a new phone.
  expect(await readers('me', 'bo', 'cy')).toBeUndefined();
});
