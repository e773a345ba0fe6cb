/*
 * Plays whole sign-ins and restarts through KeyBootstrap against one running server, with a
 * database and a key store for each simulated device. The helpers act on `device`; a test that
 * swaps it goes on as another phone, so the order of those swaps decides whose keys `identityKey`
 * and `bundle` read. Tests mount a bootstrap, wait until it is at rest, and compare its state with
 * the requests in `asked` and with what server and drive hold. Whatever needs undoing is put on
 * `stops`.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { apiClient } from '@/api/requests/api-client';
import { rememberPerson } from '@/api/session/last-person';
import { removeUserSession } from '@/api/session/session';
import { initialUserData } from '@/chat/user-data';
import { SIGNAL_KEYCHAIN } from '@/crypto/constants';
import { SignalIdentityKeyStore } from '@/crypto/keys/identity-key-store';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { fetchPreKeyBundle, fetchUserDevices, type PreKeyBundle, registerDeviceKeys } from '@/crypto/keys/key-server';
import { SignalPreKeyStore } from '@/crypto/keys/prekey-store';
import { SignalSessionStore } from '@/crypto/sessions/session-store';
import { signalSessions } from '@/data/schema/keys';
import { clock, wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { features } from '@/platform/basics/features';
import { settings } from '@/platform/basics/settings';
import { temporaryFiles } from '@/platform/disk/files';
import { network } from '@/platform/network/network.node';
import { secrets } from '@/platform/storage/secrets';
import { type RunningServer, startServer } from '../../../server/start';
import { onRequest } from '../../../test/on-request';
import { openDatabase } from '../../../test/open-database';
import { type SignedInDevice, signedInDevice } from '../../../test/signed-in-device';
import { verifyPassphrase } from '../backup-encryption';
import { getBackupSettings } from '../backup-settings';
import { cloudStorage, listCloudFolder, resetCloudAuth } from '../cloud-storage';
import { isHistoryOwed, noteHistory, oweHistory } from '../history/owed-history';
import { KeyBackupService } from './key-backup-service';
import { KeyBootstrap } from './key-bootstrap';
import { KeyCopies } from './key-copies';
import { KeyRecoveryService } from './key-recovery-service';

const DAY = 86_400_000;

let server: RunningServer;
let asked: string[];
let device: SignedInDevice;
/**
 * Runs on from test to test: they share one server, where a device name used twice would meet the
 * keys of an earlier test.
 */
let count = 0;
const stops: (() => unknown)[] = [];

beforeAll(async () => {
  server = await startServer();
  // Keeps the method and the path between "/api" and the query: a GET to ".../api/keys/status?x=1"
  // is noted as "GET /keys/status".
  onRequest(({ method, url }) => asked.push(`${method} ${url.split(/\/api|\?/)[1]}`));
});
afterAll(() => server.close());

beforeEach(async () => {
  settings.serverUrl = server.url;
  device = await signedInDevice(server, server.people[0]?.email ?? '', `phone-${count++}`);
  stops.push(device.close);
  // Emptied after the sign-in, whose own requests are not what the tests count.
  asked = [];
  for (const channel of ['warn', 'error'] as const) vi.spyOn(console, channel).mockImplementation(() => {});
});
afterEach(async () => {
  // Mocks go first, so that the clean-up below works with the real drive and clock. It runs
  // backwards, because later entries may need what earlier ones have set up, and `splice` leaves
  // the list empty for the next test.
  vi.restoreAllMocks();
  for (const stop of stops.splice(0).reverse()) await stop();
});

/** Opens the signed-in screens on the device, and waits until its keys are looked after. */
async function start(db = device.db) {
  const bootstrap = new KeyBootstrap();
  // `start` gives back the function that ends the bootstrap, which is kept for the clean-up.
  stops.push(device.on(bootstrap.start));
  device.on(() => bootstrap.setAccount(db, device.userId));
  await settled(bootstrap);
  return bootstrap;
}
/**
 * Says only that the work has ended, not how: callers look at `isInitialized` and `error`
 * themselves.
 */
const settled = (bootstrap: KeyBootstrap) => vi.waitFor(() => expect(bootstrap.getState().isInitializing).toBe(false), 15_000);

/**
 * Asking costs something: the server gives out a one-time prekey with the bundle and doesn't give
 * it again. Tests that compare prekey ids have to count these calls.
 */
const bundle = () => device.on(() => fetchPreKeyBundle(device.userId, device.deviceId));
const identityKey = async (db = device.db) => {
  const store = new SignalIdentityKeyStore(db);
  return store.arrayBufferToBase64((await device.on(() => store.getIdentityKeyPair())).pubKey);
};

test('the first sign-in makes and publishes the keys; the next start finds them in order', async () => {
  expect(await bundle()).toBeUndefined();
  asked = [];
  const { getState } = await start();
  expect(getState()).toMatchObject({ isInitialized: true, error: null, sessionsReset: false, showBackupOnboarding: false });
  // No status request here: where there are no keys at all, `settleKeys` makes and registers them
  // and returns before it would ask the server.
  expect(asked).toEqual(['POST /keys/register']);
  expect(await bundle()).toMatchObject({ identityKey: await identityKey(), signedPrekey: { id: 1 }, oneTimePrekey: { id: 1 } });
  expect(await device.on(() => fetchUserDevices(device.userId))).toContainEqual({ deviceId: device.deviceId });

  asked = [];
  await start();
  // The server's identity fits and nothing is due, so the question is the only request.
  expect(asked).toEqual(['GET /keys/status']);
});

test('used prekeys are refilled, old signed ones replaced', async () => {
  await start();
  const preKeys = new SignalPreKeyStore(device.db);
  await device.on(async () => {
    // Removed on the device, as if 88 people had written to it. The server isn't told.
    for (let keyId = 1; keyId <= 88; keyId++) await preKeys.removePreKey(keyId);
  });
  asked = [];
  await start();
  expect(asked).toEqual(['GET /keys/status', 'POST /keys/prekeys/replenish']);
  // The refill adds a batch rather than filling up to a target: the next test, which removes none,
  // ends with 200, and 200 - 88 = 112.
  expect(await preKeys.getAvailableCount()).toBe(112);
  expect(await preKeys.getPublishedAt()).toBeDefined();

  const now = Date.now();
  // Eight days on, the signed prekey is old enough to be replaced. The one-time prekeys were just
  // refilled, so the next start sends the signed one alone.
  vi.spyOn(clock, 'now').mockImplementation(() => now + 8 * DAY);
  asked = [];
  await start();
  expect(asked).toEqual(['GET /keys/status', 'POST /keys/signed-prekey']);
  expect((await bundle())?.signedPrekey.id).toBe(2);
});

test('prekeys that the server gave out in vain are replaced, but not without end', async () => {
  await start();
  // This time the server runs short while the device, which hears nothing of it, still has all of
  // its prekeys. The count in the server's answer is what brings on the refill.
  for (let asking = 0; asking < 81; asking++) await bundle();
  const preKeys = new SignalPreKeyStore(device.db);
  for (let restart = 0; restart < 2; restart++) {
    asked = [];
    await start();
    // Just the first restart sends new prekeys. The second finds the server supplied, so the
    // number on the device stays at 200 instead of growing with each start.
    expect(asked).toEqual(['GET /keys/status', ...(restart === 0 ? ['POST /keys/prekeys/replenish'] : [])]);
    expect(await preKeys.getAvailableCount()).toBe(200);
  }
  // 81 were given out before, in order, so the next is 82: the refill has been added behind the
  // rest and has replaced none of them.
  expect((await bundle())?.oneTimePrekey?.id).toBe(82);

  const keys = new KeyGenerationService(device.db);
  await device.on(() => keys.generateMorePreKeys(300));
  // With these 300 on top of 200, the device has so many unused prekeys that even a server with
  // none left doesn't make it generate more.
  expect(await keys.needsPreKeyReplenishment(0)).toBe(false);
});

test('what could not be published is published when the connection is back', async () => {
  // Requests fail from here on: the keys are made on the device, but nobody else learns of them.
  settings.serverUrl = 'http://127.0.0.1:9';
  const bootstrap = await start();
  expect(bootstrap.getState()).toMatchObject({ isInitialized: false, error: expect.any(Error) });
  settings.serverUrl = server.url;
  // Being online again is enough; the test doesn't call `retry`.
  device.on(() => network.goes('online'));
  await settled(bootstrap);
  expect(bootstrap.getState()).toMatchObject({ isInitialized: true, error: null });

  // A new signed prekey whose upload fails is found again by the next start of the app.
  const now = Date.now();
  vi.spyOn(clock, 'now').mockImplementation(() => now + 8 * DAY);
  // The device has made its second signed prekey by the time the request fails, so it is ahead of
  // the server.
  const post = vi.spyOn(apiClient, 'post').mockRejectedValue(new Error('no reply'));
  expect((await start()).getState().isInitialized).toBe(false);
  post.mockRestore();
  await start();
  // The clock is still eight days ahead, and the new key is young by that clock. The start sends
  // it because the device's keys don't count as published, not because another rotation is due.
  expect((await bundle())?.signedPrekey.id).toBe(2);
});

test('whose database is gone keeps their identity, and is offered their history', async () => {
  await start();
  const before = await identityKey();
  const person = { ...initialUserData, _id: device.userId };
  await device.on(() => rememberPerson(person));
  // They had gone on without that of an earlier phone.
  await device.on(() => oweHistory(person));
  await device.on(() => noteHistory(device.userId, 'left'));
  // An empty database beside a filled key store is what a reinstalled app finds. `settleKeys` sees
  // this as `keychain_only` and rebuilds the rest around the identity that is left.
  const reinstalled = await openDatabase();
  stops.push(reinstalled.close);
  const { getState } = await start(reinstalled.db);
  expect(getState()).toMatchObject({ isInitialized: true, sessionsReset: true });
  // The identity is the former one, while the signed prekey is new and numbered from 1 again.
  // Sessions were in the lost database, hence `sessionsReset`.
  expect(await bundle()).toMatchObject({ identityKey: before, signedPrekey: { id: 1 } });
  // The note that the person did without their history no longer counts, since the new database
  // lacks all of it.
  expect(await device.on(() => isHistoryOwed(device.userId))).toBe(true);
});

test('when the server names another identity, this device publishes its own again and forgets nobody', async () => {
  await start();
  const own = await identityKey();
  const identities = new SignalIdentityKeyStore(device.db);
  // A verified contact and a session with them: the two things that would be lost if the device
  // took the server's word and began anew.
  await identities.saveIdentity('bo', '7', new Uint8Array(33));
  await identities.setVerified('bo', '7', true);
  await new SignalSessionStore(device.db).storeSession({ userId: 'bo', deviceId: '7' }, 'a session');
  // The rest of the registration is taken from the real bundle, so that the identity is what
  // differs.
  const { registrationId, signedPrekey } = (await bundle()) as PreKeyBundle;
  const other = { registrationId, deviceId: device.deviceId, identityKey: 'another', signedPrekey, prekeys: [] };
  await device.on(() => registerDeviceKeys(other));

  expect((await start()).getState()).toMatchObject({ isInitialized: true, sessionsReset: false });
  // A mismatch leads to the same `register` as missing keys do, with the device's own identity;
  // nothing local is cleared on that way.
  expect([await identityKey(), (await bundle())?.identityKey]).toEqual([own, own]);
  expect(await identities.getTrustState('bo', '7')).toMatchObject({ trustLevel: 'verified' });
  expect(await device.db.$count(signalSessions)).toBe(1);
});

test('a locked key store changes nothing; the keys are looked after once it opens', async () => {
  await start();
  const before = await identityKey();
  // Reads every entry, so that the comparison below also notices a key that was added or replaced.
  const entries = () => device.on(() => Promise.all(Object.values(SIGNAL_KEYCHAIN).map((service) => secrets.read(service))));
  const kept = await entries();
  const other = await openDatabase();
  stops.push(other.close);
  const read = vi.spyOn(secrets, 'read').mockRejectedValue(new Error('locked'));
  asked = [];
  // Both cases are risky: with the filled database the halves seem not to fit, and with the empty
  // one the device looks new. Neither may lead to a question or to new keys while the store can't
  // be read.
  for (const db of [device.db, other.db]) {
    const bootstrap = await start(db);
    expect(bootstrap.getState()).toMatchObject({ isInitialized: false, needsKeyRecovery: false, error: { message: 'locked' } });
    // Even the person's explicit wish to start afresh has to fail here, with the error still
    // showing.
    await device.on(bootstrap.skipRecoveryAndRegenerate);
    expect(bootstrap.getState().error).toBeTruthy();
  }
  // Has to come before `entries`, which reads through the same function.
  read.mockRestore();
  expect(asked).toEqual([]);
  expect(await entries()).toEqual(kept);

  const bootstrap = await start();
  expect(bootstrap.getState().isInitialized).toBe(true);
  expect(await identityKey()).toBe(before);
});

test('keys that do not fit wait for the person to decide; starting afresh publishes new ones', async () => {
  await start();
  const before = await identityKey();
  // The rows in the database stay, so public prekeys are left without their private halves.
  await device.on(() => secrets.remove(SIGNAL_KEYCHAIN.PREKEYS));
  asked = [];
  const bootstrap = await start();
  expect(bootstrap.getState()).toMatchObject({ needsKeyRecovery: true, hasCloudBackup: false, isInitialized: false });
  // There is no copy in the cloud, so no passphrase can help. The question has to stay open for
  // another choice.
  expect(await device.on(() => bootstrap.recoverWithPassphrase('a passphrase'))).toBe(false);
  expect(bootstrap.getState()).toMatchObject({ needsKeyRecovery: true, isInitializing: false });
  expect(await identityKey()).toBe(before);
  // `settleKeys` returns `undecided` before it sends anything, so others go on seeing the former
  // keys until the person has chosen.
  expect(asked).toEqual([]);

  await device.on(bootstrap.skipRecoveryAndRegenerate);
  expect(bootstrap.getState()).toMatchObject({ needsKeyRecovery: false, isInitialized: true, sessionsReset: true, error: null });
  // Starting afresh replaces the identity too, so contacts see a new one; the line below makes
  // sure that the server has the same.
  expect(await identityKey()).not.toBe(before);
  expect((await bundle())?.identityKey).toBe(await identityKey());
});

test('a restored database loses its sessions, and the server gets the keys anew', async () => {
  const bootstrap = await start();
  await new SignalSessionStore(device.db).storeSession({ userId: 'bo', deviceId: '7' }, 'a session');
  asked = [];
  // Tells a running bootstrap that the database under it was exchanged. It has to begin again by
  // itself, without a new `setAccount`.
  device.on(() => events.emit('databaseReinitialized', undefined));
  await settled(bootstrap);
  expect(await device.db.$count(signalSessions)).toBe(0);
  // The server knows this identity, yet the keys are registered once more: clearing what was built
  // on them also takes away the mark that they are published.
  expect(asked).toEqual(['GET /keys/status', 'POST /keys/register']);
  expect(bootstrap.getState()).toMatchObject({ isInitialized: true, sessionsReset: true });
});

test('nothing is published for somebody who has signed out meanwhile', async () => {
  const bootstrap = new KeyBootstrap();
  const stop = device.on(bootstrap.start);
  // Kept from before the spy, so that the interrupted write still takes place.
  const write = secrets.write;
  vi.spyOn(secrets, 'write').mockImplementationOnce(async (...entry) => {
    // Ends the bootstrap in the middle of making keys. They get stored, but `proceed` has to throw
    // before they are sent.
    stop();
    await write(...entry);
  });
  device.on(() => bootstrap.setAccount(device.db, device.userId));
  await start();
  // Both requests belong to the second start, which finds stored keys that the server lacks. Had
  // the first one published, its registration would stand before the status request.
  expect(asked).toEqual(['GET /keys/status', 'POST /keys/register']);
});

/**
 * The folder is emptied before the feature is switched off, since `stops` runs backwards: the
 * second entry still needs the drive that the first one takes away.
 */
function turnOnCloudBackup() {
  Object.assign(features, { cloudBackup: true });
  stops.push(() => {
    Object.assign(features, { cloudBackup: false });
    resetCloudAuth();
  });
  stops.push(async () => {
    for (const name of (await listCloudFolder(FOLDER)) ?? []) await cloudStorage().remove(`${FOLDER}/${name}`);
  });
}

const FOLDER = 'e2e-keys';
/**
 * Signs in person number `of` on a device with nothing on it, and makes that device the current
 * one. A test that needs the former device has to keep it beforehand.
 */
const newPhone = async (of = 0) => {
  device = await signedInDevice(server, server.people[of]?.email ?? '', `new-phone-${count++}`);
  stops.push(device.close);
  return start();
};

test('accounts that share a drive get their own keys back, also from where an earlier version has put them', async () => {
  turnOnCloudBackup();
  // Changes nothing; it collects the promises of updates that go on in the background.
  const updates = vi.spyOn(KeyRecoveryService.prototype, 'updateCopy');
  const identities: string[] = [];
  for (const of of [0, 1]) {
    // The second account comes to a drive that already holds the first one's copy, and must not be
    // asked to recover keys that aren't theirs.
    const bootstrap = await newPhone(of);
    expect(bootstrap.getState()).toMatchObject({ isInitialized: true, needsKeyRecovery: false });
    await device.on(() => bootstrap.completeBackupOnboarding('correct horse'));
    identities.push(await identityKey());
  }
  for (const of of [0, 1]) {
    const bootstrap = await newPhone(of);
    expect(bootstrap.getState()).toMatchObject({ needsKeyRecovery: true, hasCloudBackup: true });
    expect(await device.on(() => bootstrap.recoverWithPassphrase('correct horse'))).toBe(true);
    expect(await identityKey()).toBe(identities[of]);
    await settled(bootstrap);
  }
  // An update still under way could put back a file that the steps below move or remove.
  await Promise.all(updates.mock.results.map(({ value }) => value));

  // The one copy of all accounts was that of the last who had made one.
  const [other = '', last = ''] = await device.on(async () => {
    // `find` names the copies of the current account, here person 1. What else is in the folder
    // belongs to person 0.
    const own = await new KeyCopies(new KeyBackupService(device.db)).find();
    return [...((await listCloudFolder(FOLDER)) ?? []).filter((name) => !own.includes(name)), ...own];
  });
  await cloudStorage().download(`${FOLDER}/${last}`, 'copy');
  // Rebuilds the former layout: one file under a shared name, with person 1's keys in it and no
  // copies under the accounts' own names.
  await cloudStorage().upload(`${FOLDER}/signal-keys-backup.enc`, 'copy', '');
  for (const name of [other, last]) await cloudStorage().remove(`${FOLDER}/${name}`);
  for (const of of [0, 1]) {
    const bootstrap = await newPhone(of);
    // Both people have the same passphrase, which opens the file for either of them. Person 0
    // still gets `false`, so it is the owner of the keys that counts and not whether they can be
    // read.
    expect(await device.on(() => bootstrap.recoverWithPassphrase('correct horse'))).toBe(of === 1);
  }
  expect(await identityKey()).toBe(identities[1]);
  // It goes once its owner's device has put one under their own name. So it does when that device has made it itself, before an update.
  await vi.waitFor(async () => expect(await listCloudFolder(FOLDER)).toEqual([last]));
  await cloudStorage().upload(`${FOLDER}/signal-keys-backup.enc`, 'copy', '');
  await cloudStorage().remove(`${FOLDER}/${last}`);
  await start();
  await vi.waitFor(async () => expect(await listCloudFolder(FOLDER)).toEqual([last]));
  // With the shared file gone, somebody without a copy isn't asked about one, and simply gets new
  // keys.
  expect((await newPhone(2)).getState()).toMatchObject({ isInitialized: true, needsKeyRecovery: false });
});

test('a drive that never answers an upload holds up nobody, and a second window hears that the keys are back', async () => {
  turnOnCloudBackup();
  const phone = await newPhone();
  await device.on(() => phone.completeBackupOnboarding('correct horse'));
  const before = await identityKey();
  let giveUp = (_: Error) => {};
  // The upload hangs until the test calls `giveUp`, which the promise hands out as soon as it is
  // made.
  const upload = vi.spyOn(cloudStorage(), 'upload').mockReturnValue(new Promise((_, fail) => (giveUp = fail)));
  await device.on(() => secrets.remove(SIGNAL_KEYCHAIN.PREKEYS));
  // Two bootstraps on one device stand for two windows. Both wait for the same decision, but just
  // the first is given it.
  const windows = [await start(), await start()] as const;
  await device.on(windows[0].skipRecoveryAndRegenerate);
  expect(windows[0].getState().isInitialized).toBe(true);
  await vi.waitFor(() => expect(windows[1].getState()).toMatchObject({ needsKeyRecovery: false, isInitialized: true }));
  await vi.waitFor(() => expect(upload).toHaveBeenCalled());
  // `newPhone` is about to replace `device`; the phone with the outdated copy is needed again
  // below.
  const [own, after] = [device, await identityKey()];
  expect(after).not.toBe(before);
  expect((await newPhone(1)).getState().isInitialized).toBe(true);

  // What didn't get there goes with the next start.
  upload.mockRestore();
  // Ends the hanging upload as a failure, so the drive still has the keys from before the fresh
  // start.
  giveUp(new Error('nothing has moved for a minute'));
  const again = vi.spyOn(cloudStorage(), 'upload');
  device = own;
  await start();
  await vi.waitFor(() => expect(again).toHaveResolved());
  const next = await newPhone();
  expect(await device.on(() => next.recoverWithPassphrase('correct horse'))).toBe(true);
  // The new phone gets the later identity, which shows that the restart has replaced the outdated
  // copy and not merely uploaded something.
  expect(await identityKey()).toBe(after);
});

test('a new passphrase that is said to have failed opens nothing, whatever of it has arrived', async () => {
  turnOnCloudBackup();
  const phone = await newPhone();
  await device.on(() => phone.completeBackupOnboarding('correct horse'));
  const before = await identityKey();
  const former = await listCloudFolder(FOLDER);
  const { upload } = cloudStorage();
  const failToChange = async () => {
    vi.spyOn(cloudStorage(), 'upload').mockImplementationOnce(async (...file) => {
      // The file does arrive, and the failure comes after it. The drive then holds a copy under a
      // passphrase that the person believes was not set.
      await upload(...file);
      throw new Error('the answer got lost');
    });
    // Tied to `own`, because `device` is another phone by the time of the second call.
    await expect(own.on(() => phone.completeBackupOnboarding('battery staple'))).rejects.toThrow('Failed to backup keys to cloud');
  };
  const own = device;
  await failToChange();
  // The stray copy is removed in the background, after the error was shown, hence the waiting.
  await vi.waitFor(async () => expect(await listCloudFolder(FOLDER)).toEqual(former));
  const next = await newPhone();
  expect(await device.on(() => next.recoverWithPassphrase('battery staple'))).toBe(false);
  expect(await device.on(() => next.recoverWithPassphrase('correct horse'))).toBe(true);
  expect(await identityKey()).toBe(before);

  // What couldn't be removed at once may be in force by then: the person has set it on another device.
  const remove = vi.spyOn(cloudStorage(), 'remove').mockRejectedValueOnce(new Error('the line is gone'));
  await failToChange();
  await vi.waitFor(() => expect(remove).toHaveBeenCalled());
  // The other phone sets the very passphrase whose stray copy the first one still means to remove.
  await device.on(() => next.completeBackupOnboarding('battery staple'));
  // The first phone still has the key of the former passphrase, so it may not write a copy. Its
  // pending removal must not hit the one that is now in force either, which the next check shows.
  expect(await own.on(() => new KeyRecoveryService(own.db).autoBackupIfConfigured())).toBe(false);
  const opens = () => own.on(async () => Boolean(await new KeyRecoveryService(own.db).findPassphraseKey('battery staple')));
  expect(await opens()).toBe(true);

  // Nor is a former one removed late that the person has put in force again meanwhile.
  for (const [where, bootstrap, passphrase] of [
    [device, next, 'plum jam on toast'],
    [own, phone, 'battery staple'],
  ] as const) {
    remove.mockRejectedValueOnce(new Error('the line is gone'));
    // First the other phone moves on to a third passphrase and fails to remove the second, then
    // the first phone puts the second in force again. The late removal by the other phone, just
    // below, must spare it.
    await where.on(() => bootstrap.completeBackupOnboarding(passphrase));
  }
  await device.on(() => new KeyRecoveryService(device.db).autoBackupIfConfigured());
  expect(await opens()).toBe(true);
});

test('while a passphrase is on its way into force, no other window removes it, and nobody else gets it', async () => {
  turnOnCloudBackup();
  const phone = await newPhone();
  await device.on(() => phone.completeBackupOnboarding('correct horse'));
  const { upload } = cloudStorage();
  /** The copy is there already when this happens, but its answer isn't. */
  const meanwhile = (happens: () => unknown) =>
    vi.spyOn(cloudStorage(), 'upload').mockImplementationOnce(async (...file) => {
      // The upload comes first, so that `happens` meets a drive with the new copy on it while the
      // change isn't finished.
      await upload(...file);
      await happens();
    });
  let update: Promise<unknown> | undefined;
  meanwhile(async () => {
    // Its promise is kept and awaited after the change, as the update may itself have to wait for
    // that to end. The pause below gives it time to do harm if nothing held it back.
    update = new KeyRecoveryService(device.db).autoBackupIfConfigured();
    await wait(200);
  });
  await device.on(() => phone.completeBackupOnboarding('battery staple'));
  expect(await update).toBe(true);
  // The copy is lost there, and of the next one only the name arrives.
  for (const name of (await listCloudFolder(FOLDER)) ?? []) await cloudStorage().remove(`${FOLDER}/${name}`);
  vi.spyOn(cloudStorage(), 'upload').mockImplementationOnce(async (path, file, type) => {
    // Empties the working file before the upload, so the drive ends up with a name and no content.
    await temporaryFiles.writeBytes(file, new Uint8Array());
    await upload(path, file, type);
    throw new Error('no room');
  });
  const lookAfter = () => device.on(() => new KeyRecoveryService(device.db).updateCopy(false));
  // The first attempt fails and can't say how things stand. The second one must not take the empty
  // file for a copy: it uploads again, and the right passphrase opens the result below.
  expect([await lookAfter(), await lookAfter()]).toEqual(['unknown', 'current']);
  for (const [passphrase, isRight] of [
    ['correct horse', false],
    ['battery staple', true],
  ] as const)
    expect(await device.on(async () => Boolean(await new KeyRecoveryService(device.db).findPassphraseKey(passphrase)))).toBe(isRight);

  // The person signs out while their new copy is under way, so the change has to end as a failure.
  meanwhile(removeUserSession);
  await expect(device.on(() => phone.completeBackupOnboarding('not for the next'))).rejects.toThrow('Failed to backup keys to cloud');
  // The stored key is still that of the former passphrase; the one chosen during the sign-out must
  // not be left for whoever signs in next.
  expect(await device.on(() => verifyPassphrase('battery staple'))).toBe(true);
});

test('a backup that is put off is offered again after a week, and a passphrase that fails to be set leaves the former one', async () => {
  turnOnCloudBackup();
  const first = await start();
  // Has to be open before the offer is put off, to show that an open tab hears of it and not just
  // the next start.
  const otherTab = await start();
  expect(otherTab.getState().showBackupOnboarding).toBe(true);
  device.on(first.skipBackupOnboarding);
  await vi.waitFor(() => expect(otherTab.getState().showBackupOnboarding).toBe(false));
  const now = Date.now();
  const offered: boolean[] = [];
  // The offer rests for seven days: after one day it stays away, after eight it is back.
  for (const days of [1, 8]) {
    vi.spyOn(clock, 'now').mockImplementation(() => now + days * DAY);
    offered.push((await start()).getState().showBackupOnboarding);
  }
  expect(offered).toEqual([false, true]);

  const again = await start();
  await device.on(() => again.completeBackupOnboarding('correct horse'));
  vi.spyOn(cloudStorage(), 'upload').mockRejectedValueOnce(new Error('the line is gone'));
  await expect(device.on(() => again.completeBackupOnboarding('battery staple'))).rejects.toThrow('Failed to backup keys to cloud');
  // The new key may take the former one's place only once its copy is in the cloud. Otherwise this
  // device would have a passphrase that opens nothing there.
  expect(await device.on(() => again.handleVerifyPassphrase('correct horse'))).toBe(true);

  // With the passphrase's key gone, nobody may go on counting on it.
  await device.on(() => Promise.all(['mivra-backup-key', 'mivra-backup-key-salt'].map((service) => secrets.remove(service))));
  expect((await start()).getState().showBackupOnboarding).toBe(true);
  // The settings would still claim a backup, though without its key no copy could be renewed.
  expect(getBackupSettings()).toMatchObject({ passphraseConfigured: false, enabled: false });
});

test('a new device gets the keys back from the cloud; now and then the person confirms the passphrase', async () => {
  turnOnCloudBackup();
  const first = await start();
  expect(first.getState()).toMatchObject({ isInitialized: true, showBackupOnboarding: true });
  await device.on(() => first.completeBackupOnboarding('correct horse'));
  expect(first.getState()).toMatchObject({ showBackupOnboarding: false, needsPassphraseVerification: false });
  const given = await identityKey();

  const now = Date.now();
  vi.spyOn(clock, 'now').mockImplementation(() => now + 31 * DAY);
  const later = await start();
  // After 31 days the person is asked to confirm the passphrase. The keys work all the same:
  // `isInitialized` is true at the same time.
  expect(later.getState()).toMatchObject({ isInitialized: true, needsPassphraseVerification: true });
  expect(await device.on(() => later.handleVerifyPassphrase('correct house'))).toBe(false);
  expect(await device.on(() => later.handleVerifyPassphrase('correct horse'))).toBe(true);
  expect(later.getState().needsPassphraseVerification).toBe(false);

  // Who starts afresh gets the present keys back the next time, not the given-up ones.
  await device.on(() => secrets.remove(SIGNAL_KEYCHAIN.PREKEYS));
  const damaged = await start();
  expect(damaged.getState()).toMatchObject({ needsKeyRecovery: true, hasCloudBackup: true });
  await device.on(damaged.skipRecoveryAndRegenerate);
  const backedUp = await identityKey();
  expect(backedUp).not.toBe(given);

  // Still has the key of "correct horse", which makes it the device left behind when another one
  // changes the passphrase later.
  const former = device;
  // Signed in without `newPhone`, which would start the bootstrap before the drive can be made to
  // fail.
  device = await signedInDevice(server, server.people[0]?.email ?? '', 'new-phone');
  stops.push(device.close);
  // A line that breaks right after the sign-in doesn't cost the person their former keys.
  const list = vi.spyOn(cloudStorage(), 'list').mockRejectedValue(new Error('the line is gone'));
  device.on(() => network.goes('offline'));
  const fresh = await start();
  // An error and not a question: the drive can't say whether there is a copy, and new keys would
  // take its place. `settleKeys` throws SilentCloudDrive for this.
  expect(fresh.getState()).toMatchObject({ isInitialized: false, needsKeyRecovery: false, error: expect.any(Error) });
  device.on(() => network.goes('online'));
  await settled(fresh);
  // Nor does a drive that is out of order. In the end the person may go on without it.
  for (let tries = 1; tries < 3; tries++) {
    expect(fresh.getState()).toMatchObject({ isInitialized: false, needsKeyRecovery: false });
    device.on(fresh.retry);
    await settled(fresh);
  }
  // The attempt on coming online and the two retries make three. After that the person is asked,
  // with `isCloudSilent` telling them that a copy may exist which can't be seen.
  expect(fresh.getState()).toMatchObject({ isInitialized: false, needsKeyRecovery: true, isCloudSilent: true });
  list.mockRestore();
  device.on(fresh.retry);
  await settled(fresh);
  // The same question, now with a known answer: the drive replies again and has a copy.
  expect(fresh.getState()).toMatchObject({ isInitialized: false, needsKeyRecovery: true, hasCloudBackup: true, isCloudSilent: false });
  expect(await device.on(() => fresh.recoverWithPassphrase('correct house'))).toBe(false);
  // A wrong passphrase and a failing download both give `false`. `isCloudSilent` tells them apart:
  // it stays false here and becomes true below, where the passphrase was right.
  expect(fresh.getState()).toMatchObject({ needsKeyRecovery: true, isCloudSilent: false });
  vi.spyOn(cloudStorage(), 'download').mockRejectedValueOnce(new Error('out of order'));
  expect(await device.on(() => fresh.recoverWithPassphrase('correct horse'))).toBe(false);
  expect(fresh.getState()).toMatchObject({ needsKeyRecovery: true, isCloudSilent: true });
  expect(await device.on(() => fresh.recoverWithPassphrase('correct horse'))).toBe(true);
  expect(fresh.getState()).toMatchObject({ isInitialized: true, needsKeyRecovery: false, error: null });
  // The copy made after the fresh start is the one that came back, and the server now names that
  // identity for the new device as well.
  expect((await bundle())?.identityKey).toBe(backedUp);

  // The first device has the former passphrase, doesn't bring it back into force, and asks for the new one.
  await device.on(() => fresh.completeBackupOnboarding('battery staple'));
  expect(await former.on(() => new KeyRecoveryService(former.db).autoBackupIfConfigured())).toBe(false);
  expect(await device.on(() => new KeyRecoveryService(device.db).autoBackupIfConfigured())).toBe(true);
  // Mounted by hand, since `start` works on `device` and this is the former one.
  const changed = new KeyBootstrap();
  stops.push(former.on(changed.start));
  former.on(() => changed.setAccount(former.db, former.userId));
  // Waits for the state itself: the changed passphrase may be noticed only after the keys are in
  // order.
  await vi.waitFor(() => expect(changed.getState()).toMatchObject({ needsPassphraseVerification: true, isPassphraseChanged: true }));
  // It fits the key stored on this very device, but is refused, because the copy in the cloud is
  // what the passphrase has to open.
  expect(await former.on(() => changed.handleVerifyPassphrase('correct horse'))).toBe(false);
  expect(await former.on(() => changed.handleVerifyPassphrase('battery staple'))).toBe(true);
  expect(changed.getState()).toMatchObject({ needsPassphraseVerification: false, isPassphraseChanged: false });
  expect(await former.on(() => new KeyRecoveryService(former.db).autoBackupIfConfigured())).toBe(true);
  device = await signedInDevice(server, server.people[0]?.email ?? '', 'newest-phone');
  stops.push(device.close);
  const newest = await start();
  // By now the former device has renewed the copy with the key it has just learned, and a phone
  // with nothing on it can still open that with the new passphrase.
  expect(await device.on(() => newest.recoverWithPassphrase('battery staple'))).toBe(true);
});
