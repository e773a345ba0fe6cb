/*
 * Runs key recovery against a real test database, the key store and the cloud storage, and damages
 * one of them at a time. Most tests generate keys, take a snapshot with held() or of the raw key
 * store entries, break or interrupt something, and then compare. The integrity status tells
 * whether both halves of the keys still fit together; the snapshot tells whose keys they are. Key
 * store, cloud copy and feature flag outlive a single test, so afterEach has to clear them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SIGNAL_KEYCHAIN } from '@/crypto/constants';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { SignalPreKeyStore } from '@/crypto/keys/prekey-store';
import { SignalSessionStore } from '@/crypto/sessions/session-store';
import { signalIdentity, signalPrekeys, signalSignedPrekey } from '@/data/schema/keys';
import { features } from '@/platform/basics/features';
import { temporaryFiles } from '@/platform/disk/files';
import { secrets } from '@/platform/storage/secrets';
import { openDatabase } from '../../../test/open-database';
import { cloudStorage, resetCloudAuth } from '../cloud-storage';
import { KeyBackupService } from './key-backup-service';
import { KeyRecoveryService } from './key-recovery-service';

const PASSPHRASE = 'correct horse';

let device: Awaited<ReturnType<typeof openDatabase>>;
let recovery: KeyRecoveryService;
let keys: KeyGenerationService;

beforeEach(async () => {
  device = await openDatabase();
  recovery = new KeyRecoveryService(device.db);
  keys = new KeyGenerationService(device.db);
  Object.assign(features, { cloudBackup: true });
  for (const channel of ['warn', 'error'] as const) vi.spyOn(console, channel).mockImplementation(() => {});
});
afterEach(async () => {
  // Comes first, so that a spy left behind by a failed test can't disturb the cleanup below.
  vi.restoreAllMocks();
  await recovery.deleteCloudBackup();
  Object.assign(features, { cloudBackup: false });
  resetCloudAuth();
  for (const service of Object.values(SIGNAL_KEYCHAIN)) await secrets.remove(service);
  await device.close();
});

/** All that a device needs to open messages with its keys. */
async function held() {
  const { identityKey, registrationId, signedPreKey, preKeys } = await keys.getPreKeyBundle('phone');
  const store = new SignalPreKeyStore(device.db);
  // The loaded key isn't compared. The call is made for each listed id so that a rejection fails
  // the test that asked for the snapshot.
  for (const { keyId } of preKeys) await store.loadPreKey(keyId);
  // Sorted by number, because the order of prekeys doesn't matter and the default sort would put
  // 10 before 2.
  return { identityKey, registrationId, signedPreKey, preKeys: preKeys.map(({ keyId }) => keyId).sort((a, b) => a - b) };
}
const status = async () => (await recovery.getKeyIntegrityStatus()).status;

const { IDENTITY_KEY, PREKEYS, SIGNED_PREKEY } = SIGNAL_KEYCHAIN;

// Each row names the case, the expected status, the key store entries to remove and the tables to
// empty. The last row leaves the private prekeys on one side and the identity row on the other:
// neither side is empty, so it is a mismatch and not one of the "only" states.
test.each([
  ['all keys', 'valid', [], []],
  ['no key', 'none', [IDENTITY_KEY, PREKEYS, SIGNED_PREKEY], [signalIdentity, signalPrekeys, signalSignedPrekey]],
  ['an emptied database', 'keychain_only', [], [signalIdentity, signalPrekeys, signalSignedPrekey]],
  ['an emptied key store', 'sqlite_only', [IDENTITY_KEY, PREKEYS, SIGNED_PREKEY], []],
  ['no private prekeys', 'mismatch', [PREKEYS], []],
  ['no signed prekey in the database', 'mismatch', [], [signalSignedPrekey]],
  ['an identity on one side only', 'mismatch', [IDENTITY_KEY, SIGNED_PREKEY], [signalPrekeys, signalSignedPrekey]],
])('%s: %s', async (_, expected, services, tables) => {
  await keys.generateInitialKeys();
  for (const service of services) await secrets.remove(service);
  for (const table of tables) await device.db.delete(table);
  expect(await status()).toBe(expected);
});

test('another identity in the database, or private keys that are damaged, are a mismatch', async () => {
  await keys.generateInitialKeys();
  // The entry exists but doesn't parse, so the key store still counts as filled while the check
  // for completeness fails.
  await secrets.write(PREKEYS, PREKEYS, '{"1":');
  expect(await status()).toBe('mismatch');
  await keys.clearEphemeralState();
  expect(await status()).toBe('keychain_only');
  await keys.rebuildAfterReinstall();
  // Changes only the public identity in the database, which verifyKeysMatch compares with pubKey
  // in the key store entry.
  await device.db.update(signalIdentity).set({ identityKeyPublic: 'another' });
  expect(await status()).toBe('mismatch');
});

test('a new device gets its keys back from the cloud with the passphrase alone', async () => {
  await keys.generateInitialKeys();
  // Leaves a gap in the ids, so the comparison at the end also shows that a removed prekey doesn't
  // come back with the restored ones.
  await new SignalPreKeyStore(device.db).removePreKey(5);
  const before = await held();
  await recovery.backupKeysToCloud(PASSPHRASE);
  await new KeyBackupService(device.db).clearAllKeys();
  expect(await status()).toBe('none');
  // Sessions play no part in the integrity status, so it stays 'none'. The restore has to drop
  // this session, as the count of 0 at the end shows.
  await new SignalSessionStore(device.db).storeSession({ userId: 'bo', deviceId: '7' }, 'built on other keys');

  // Without a passphrase the cloud isn't asked: a device with no keys counts as ready for its
  // first registration, hence 'valid' although nothing was restored.
  expect(await recovery.checkAndRecoverKeys()).toMatchObject({ status: 'valid', sessionsReset: false });
  expect(await recovery.checkAndRecoverKeys({ passphrase: 'incorrect horse' })).toMatchObject({ status: 'failed', sessionsReset: false });
  expect(await status()).toBe('none');
  expect(await recovery.checkAndRecoverKeys({ passphrase: PASSPHRASE })).toMatchObject({ status: 'restored', sessionsReset: true });
  expect(await held()).toEqual(before);
  expect(await new SignalSessionStore(device.db).getSessionCount()).toBe(0);
});

test('keys that do not fit are left alone until they are restored or the person starts afresh', async () => {
  await keys.generateInitialKeys();
  await recovery.backupKeysToCloud(PASSPHRASE);
  await device.db.delete(signalSignedPrekey);
  const entries = () => Promise.all(Object.values(SIGNAL_KEYCHAIN).map((service) => secrets.read(service)));
  const before = await entries();

  const failed = { status: 'failed', sessionsReset: false };
  expect(await recovery.checkAndRecoverKeys()).toMatchObject(failed);
  expect(await recovery.checkAndRecoverKeys({ passphrase: 'incorrect horse' })).toMatchObject(failed);
  // The passphrase is right here, so the failure comes from the drive alone, once while listing
  // and once while downloading.
  for (const call of ['list', 'download'] as const) {
    const lost = vi.spyOn(cloudStorage(), call).mockRejectedValue(new Error('connection lost'));
    expect(await recovery.checkAndRecoverKeys({ passphrase: PASSPHRASE })).toMatchObject(failed);
    lost.mockRestore();
  }
  expect(await entries()).toEqual(before);

  // Skips the cloud and goes straight to regenerateKeys, although a usable copy is still there.
  expect(await recovery.checkAndRecoverKeys({ forceRegenerate: true })).toMatchObject({ status: 'regenerated', sessionsReset: true });
  expect(await status()).toBe('valid');
  expect(await entries()).not.toEqual(before);
});

test('an import that is interrupted leaves the old keys or the new ones, wherever it stops', async () => {
  await keys.generateInitialKeys();
  const backup = new KeyBackupService(device.db);
  const restored = await backup.exportKeys();
  const restoredKeys = await held();
  const outcomes: string[] = [];
  // Each pass lets one more step of the import succeed than the pass before, until the import gets
  // through. With no outcome yet, at(-1) is undefined, so the first pass always runs.
  for (let survived = 0; outcomes.at(-1) !== 'done'; survived++) {
    // Fresh keys in each pass, so that old and restored ones can be told apart.
    await keys.clearAndRegenerateKeys();
    const oldKeys = await held();
    let left = survived;
    const step = () => {
      // With survived at 2, two steps pass and the third throws. After that `left` is negative, so
      // just one step fails in a pass.
      if (left-- === 0) throw new Error('the app died');
    };
    // Taken before the spies go in, since the mocks call the real functions. transaction is bound
    // because it is called without its object.
    const [write, transaction] = [secrets.write, device.db.transaction.bind(device.db)];
    const writes = vi.spyOn(secrets, 'write').mockImplementation(async (...entry) => {
      step();
      await write(...entry);
    });
    const transactions = vi.spyOn(device.db, 'transaction').mockImplementation(async (...task) => {
      // Counted before the transaction starts, so a failing one has changed nothing.
      step();
      return transaction(...task);
    });
    const isDone = await backup.importKeys(restored).then(
      () => true,
      () => false,
    );
    writes.mockRestore();
    transactions.mockRestore();

    // Has to come after the spies are gone and before held(): reading the status first calls
    // finishKeyReplacement, which needs the real writes and transactions.
    expect(await status()).toBe('valid');
    const now = await held();
    expect([oldKeys, restoredKeys]).toContainEqual(now);
    outcomes.push(isDone ? 'done' : now.identityKey === oldKeys.identityKey ? 'old' : 'new');
  }
  // Five steps in all. Stopped at the first, the import leaves the old keys; from one completed
  // step on, the restored keys win.
  expect(outcomes).toEqual(['old', 'new', 'new', 'new', 'new', 'done']);
});

test('a backup that is damaged, incomplete or of another version changes no key', async () => {
  await keys.generateInitialKeys();
  const before = await held();
  const backup = new KeyBackupService(device.db);
  const whole = await backup.exportKeys();
  const file = await backup.backupToFile(PASSPHRASE);
  const bytes = await temporaryFiles.readBytes(file);
  await temporaryFiles.writeBytes(file, bytes.slice(0, 59));
  await expect(backup.restoreFromFile(file, PASSPHRASE)).rejects.toThrow('Backup file is corrupted - too small');
  // Flips a single bit. The array in memory is still whole, as only a slice of it was written
  // above, so this file passes the size check and fails later.
  bytes[70] = (bytes[70] ?? 0) ^ 1;
  await temporaryFiles.writeBytes(file, bytes);
  await expect(backup.restoreFromFile(file, PASSPHRASE)).rejects.toMatchObject({ code: 'RESTORE_FAILED' });

  // The backup data is built from this altered export and opened with the right passphrase, so
  // only the version stands in the way.
  vi.spyOn(backup, 'exportKeys').mockResolvedValue({ ...whole, version: 2 as never });
  await expect(backup.restoreFromData(await backup.getBackupData(PASSPHRASE), PASSPHRASE)).rejects.toThrow('Unsupported backup version: 2');
  const [signed] = whole.signedPreKeys;
  // Each part breaks one rule of isWholeExport. 'AAAA' decodes to 3 bytes where 32 are required,
  // and the same prekey twice gives two entries but one id.
  for (const part of [
    { signedPreKeys: [] },
    { preKeys: [] },
    { registrationId: undefined },
    { signedPreKeys: [{ ...signed, privateKey: 'AAAA' }] },
    { preKeys: [whole.preKeys[0], whole.preKeys[0]] },
  ])
    await expect(backup.importKeys({ ...whole, ...part } as never)).rejects.toThrow('Backup file is incomplete');
  expect(await held()).toEqual(before);
});
