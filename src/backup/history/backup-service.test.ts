/*
 * Exercises backing up, restoring and the bringing back of a whole history from start to end, with
 * a database, a cloud drive and working files, spying only on such things as time, device id and
 * free space. A test writes messages, makes a backup, then changes the local tables until they
 * look like a new phone or a later day, restores, and compares all messages by id. Before each
 * test the messages are reduced to one, 'old' with the text 'marzipan'. The drive isn't emptied in
 * between, so tests that depend on what lies there remove the backups first.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { initialUserData } from '@/chat/user-data';
import { findCircle, rememberFriend, rememberGroup } from '@/data/conversations/friend';
import { MessageRepository } from '@/data/messages/message-repository';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { signalSessions, signalTrustState } from '@/data/schema/keys';
import { messageReadReceipts } from '@/data/schema/messages';
import { device } from '@/platform/app/device';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { features } from '@/platform/basics/features';
import { once } from '@/platform/basics/once';
import { fileSystem } from '@/platform/disk/file-system';
import { temporaryFiles } from '@/platform/disk/files';
import { deleteKeyFromKeychain, storePassphraseDerivedKey } from '../backup-encryption';
import { cloudStorage } from '../cloud-storage';
import { backupMutex } from './backup-mutex';
import type { BackupProgress } from './backup-progress';
import { backupService } from './backup-service';
import { isHistoryOwed, oweHistory } from './owed-history';
import { settleAfter, WholeHistory } from './whole-history';

const { db, powerSync } = getPowerSyncInstance();
const messages = new MessageRepository(db, powerSync);
const PASSPHRASE = 'cherry jam on toast';

const write = (id: string, content: string) => messages.upsertMany([{ id, conversationId: 'c', senderId: 'ada', content }]);
/**
 * Takes all rows, so a comparison with toEqual also fails on a message that shouldn't be there.
 */
const texts = async () => Object.fromEntries((await db.query.messages.findMany()).map(({ id, content }) => [id, content]));
/**
 * Counts names with a dot, which means files: an empty folder without a dot in its name may stay.
 * A temporary folder that doesn't exist counts as empty.
 */
const leftovers = async () =>
  (await readdir(fileSystem.folders.temporary, { recursive: true }).catch(() => [])).filter((name) => /\./.test(name));
/**
 * The id is the same for both phones, so a restore that copied sessions would collide with or
 * replace the row of the new phone.
 */
const session = (state: string) => ({
  id: 's',
  recipientUserId: 'bo',
  recipientDeviceId: '1',
  sessionState: state,
  createdAt: '',
  updatedAt: '',
});

/** what is there when a backup comes back, but for its own message */
const now = { new: 'written since' };
/**
 * Afterwards 'marzipan' exists in the backup alone. Its presence tells a restore that went through
 * from one that changed nothing.
 */
async function goOn() {
  await powerSync.execute('DELETE FROM messages');
  await write('new', now.new);
}

beforeAll(() => messages.setupSearch());
// The key derived from PASSPHRASE is stored here. That's why tests can call backup without a
// passphrase and still open the result with this one.
beforeEach(async () => {
  Object.assign(features, { cloudBackup: true });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await powerSync.execute('DELETE FROM messages');
  await powerSync.execute('DELETE FROM signal_sessions');
  await storePassphraseDerivedKey(PASSPHRASE);
  await write('old', 'marzipan');
});
// Spies on the device id or the free space stay in place until here, also when a test fails
// halfway.
afterEach(() => {
  Object.assign(features, { cloudBackup: false });
  vi.restoreAllMocks();
});

test('a lost history comes back with the passphrase alone, and nothing is lost that came since', async () => {
  // This row is in the database while the backup is made. Its text must neither be readable in the
  // archive nor replace the session of the new phone.
  await db.insert(signalSessions).values(session('of the old phone'));
  await write('corrected', 'frist');
  await write('linked', 'https://lake.example');
  await write('taken back', 'a secret');
  const answer = { id: 'answer', conversationId: 'c', senderId: 'ada', content: 'me too', replyToMessageId: 'taken back' };
  // The answer quotes the message that is taken back later. A restore has to clear the quotation
  // too, or the withdrawn text would live on in replyPreview.
  await messages.upsertMany([{ ...answer, replyPreview: 'a secret' }]);
  await messages.upsertMany([{ id: 'sent', conversationId: 'c', senderId: 'ada', content: 'in a tunnel', status: 'sending' }]);
  const link = { messageId: 'linked', conversationId: 'c', url: 'https://lake.example', createdAt: '' };
  await messages.createMessageLink({ id: 'found by the old phone', ...link });
  const { path, size } = await backupService.backup('ada');
  // Looks at the raw bytes as the drive has them. 'SQLite format' is how the header of a plain
  // SQLite file begins, so finding it would mean that an unencrypted database went into the
  // archive.
  await cloudStorage().download(path, 'copy.zip');
  const seen = Buffer.from(await temporaryFiles.readBytes('copy.zip'));
  await temporaryFiles.remove('copy.zip');
  expect(seen.length).toBe(size);
  for (const secret of ['marzipan', 'SQLite format', 'of the old phone', PASSPHRASE]) expect(seen.includes(secret)).toBe(false);

  // Both rows are gone locally, but with different outcomes. 'taken back' is withdrawn by ada, who
  // sent it, and returns as an empty row marked isDeletedForAll. 'old' is withdrawn by somebody
  // who isn't its sender; that doesn't count, so 'marzipan' comes back.
  await powerSync.execute("DELETE FROM messages WHERE id IN ('old', 'taken back')");
  await messages.rememberTakenBack(['taken back'], 'ada');
  await messages.rememberTakenBack(['old'], 'somebody else');
  // The backup still says 'frist' and 'sending'. What has happened on this device since is newer
  // and has to win.
  await messages.editMessage('corrected', 'first');
  await messages.updateMessage('sent', { status: 'sent', statusUpdatedAt: new Date().toISOString() });
  await messages.deleteMessageLinks('linked');
  // The same link under another id: a restore that went by ids alone would leave two rows for one
  // address in one message.
  await messages.createMessageLink({ id: 'found by the new phone', ...link });
  await db.delete(signalSessions);
  await db.insert(signalSessions).values(session('of the new phone'));
  await write('new', 'written to the new phone');
  // Without the stored key the passphrase given to restore is the one way left to open the backup.
  await deleteKeyFromKeychain();
  // A tab that was closed in the middle of a restore leaves this behind for the others.
  await powerSync.writeLock((tx) => tx.execute("ATTACH DATABASE ':memory:' AS copy"));
  const told = vi.fn();
  const stop = events.on('databaseReinitialized', told);
  const reports: BackupProgress[] = [];
  const options = { passphrase: PASSPHRASE, onProgress: (report: BackupProgress) => reports.push(report) };
  // No passphrase is passed: validating reads the manifest and leaves the database in the archive
  // closed.
  expect(await backupService.validateBackup(path, 'ada')).toMatchObject({ isValid: true, requiresPassphrase: true });
  await backupService.restore(path, 'ada', options);
  stop();

  const since = { corrected: 'first', sent: 'in a tunnel', new: 'written to the new phone' };
  expect(await texts()).toEqual({ old: 'marzipan', linked: 'https://lake.example', 'taken back': null, answer: 'me too', ...since });
  expect(await messages.getMessage('taken back')).toMatchObject({ isDeletedForAll: true });
  expect(await messages.getMessage('answer')).toMatchObject({ replyPreview: null });
  expect(await messages.getMessage('sent')).toMatchObject({ status: 'sent' });
  expect(await db.query.messageLinks.findMany()).toHaveLength(1);
  // The text index has to know the restored message as well, not just the table.
  expect(await messages.searchMessages('marzi')).toMatchObject([{ id: 'old' }]);
  expect(await db.select().from(signalSessions)).toMatchObject([{ sessionState: 'of the new phone' }]);
  expect(told).toHaveBeenCalledOnce();
  // A sorted copy equals the original only if progress never goes back between two reports.
  const percents = reports.map(({ progress }) => progress);
  expect(percents).toEqual([...percents].sort((a, b) => a - b));
  expect(reports.at(-1)).toEqual({ status: 'completed', progress: 100, currentStep: 'Restore complete' });
  expect(await leftovers()).toEqual([]);
});

test('what a lost phone may not have sent any more can be sent from the next one', async () => {
  const waiting = (id: string, status: 'sending' | 'failed') => ({ id, conversationId: 'c', senderId: 'ada', content: id, status });
  // The sender's device decides who can still be busy sending: nobody will finish what the lost
  // phone had begun, while this device may be at it right now.
  const [lost, here] = [{ senderDeviceId: 'lost phone' }, { senderDeviceId: await device.uniqueId() }];
  await messages.upsertMany([
    { ...waiting('left in a tunnel', 'sending'), ...lost },
    { ...waiting('refused', 'failed'), ...lost },
    { ...waiting('read by Bo', 'sending'), ...lost },
    { ...waiting('removed since', 'sending'), ...here },
    { ...waiting('on its way', 'sending'), ...here },
  ]);
  const { path } = await backupService.backup('ada');
  // 'on its way' stays, so its local row goes on as 'sending'. 'removed since' was sent from this
  // device as well, but its row is gone, so it comes back as 'failed' and can be sent again.
  await powerSync.execute("DELETE FROM messages WHERE id <> 'on its way'");
  // The receipt is younger than the backup and proves that the message arrived. Hence 'sending'
  // turns into 'sent' there and not into 'failed', which would invite sending it twice.
  await db.insert(messageReadReceipts).values({ id: 'r', conversationId: 'c', messageId: 'read by Bo', userId: 'bo', readAt: '' });
  await backupService.restore(path, 'ada', { passphrase: PASSPHRASE });
  const found = await db.query.messages.findMany();
  expect(Object.fromEntries(found.map(({ id, status }) => [id, status]))).toEqual({
    old: 'sent',
    'left in a tunnel': 'failed',
    refused: 'failed',
    'read by Bo': 'sent',
    'removed since': 'failed',
    'on its way': 'sending',
  });
  // Failed messages of the lost phone are handed to this device, which can then send them again.
  expect(found.filter(({ status }) => status === 'failed').every((row) => row.senderDeviceId === here.senderDeviceId)).toBe(true);
});

test('the newest backup is the one that was made last, also by a device whose clock is an hour fast', async () => {
  const hour = 3_600_000;
  // The device's own time is an hour ahead, and clock.ahead says so. Had the service stamped the
  // archive with clock.now(), the former backup would carry a time 3,600,000 ms too late and be
  // listed before the latest.
  const time = vi.spyOn(clock, 'now').mockImplementation(() => Date.now() + hour);
  clock.ahead = hour;
  const { path: former } = await backupService.backup('ada');
  // Undone by hand in the middle of the test, since the second backup needs the right time.
  // clock.ahead is a plain field that no restoring of mocks would reset.
  time.mockRestore();
  clock.ahead = 0;
  const { path: latest } = await backupService.backup('ada');
  // Backups of earlier tests may still be on the drive, so only the two newest are compared.
  expect((await backupService.listBackups()).slice(0, 2).map(({ path }) => path)).toEqual([latest, former]);
});

/**
 * Puts the changed bytes back under the same path, so the name, and with it owner and time, stays
 * as it was.
 */
const damage = (change: (bytes: Buffer) => Buffer) => async (path: string) => {
  await cloudStorage().download(path, 'copy.zip');
  const file = `${fileSystem.folders.temporary}/copy.zip`;
  await writeFile(file, change(await readFile(file)));
  await cloudStorage().upload(path, 'copy.zip', 'application/zip');
  await temporaryFiles.remove('copy.zip');
};

// An empty object as expectation asks for no more than a BackupError. Writing "bo" and a space for
// "ada" keeps the length, so nothing in the archive moves, and latin1 turns each byte into one
// character and back without loss. With 1000 bytes free the message rounds up to 1MB; the need is
// the spare 50 MB plus three times a small archive, hence 5 and one more digit.
test.each<[string, { userId?: string; passphrase?: string; spoil?: (path: string) => unknown }, object]>([
  [
    'a wrong passphrase',
    { passphrase: 'plum jam on toast' },
    { code: 'WRONG_PASSPHRASE', message: expect.stringContaining(`This backup was made with ${device.name()} on `) },
  ],
  ['no passphrase', { passphrase: '' }, { message: 'This backup requires a passphrase to restore' }],
  ['a changed byte', { spoil: damage((bytes) => bytes.fill(7, 5000, 5001)) }, {}],
  ['a download that was cut', { spoil: damage((bytes) => bytes.subarray(0, bytes.length / 2)) }, {}],
  [
    "somebody else's backup",
    { userId: 'bo' },
    { code: 'MANIFEST_INVALID', message: expect.stringMatching(/^Invalid backup: User mismatch/) },
  ],
  [
    "somebody else's backup under one's own name",
    {
      userId: 'bo',
      spoil: damage((bytes) => Buffer.from(bytes.toString('latin1').replace('"userId": "ada"', '"userId": "bo" '), 'latin1')),
    },
    {},
  ],
  [
    'a full disk',
    { spoil: () => vi.spyOn(fileSystem, 'freeSpace').mockResolvedValue(1000) },
    {
      code: 'INSUFFICIENT_STORAGE',
      message: expect.stringMatching(/^Insufficient disk space for restore\. Required: 5\dMB, Available: 1MB$/),
    },
  ],
])('%s leaves everything as it was', async (_, { userId = 'ada', passphrase = PASSPHRASE, spoil }, expected) => {
  const { path } = await backupService.backup('ada');
  // Spoils things only after the backup is made. The full disk in particular would otherwise stop
  // the backup and never reach the restore.
  await spoil?.(path);
  await goOn();
  const reports: BackupProgress[] = [];
  const restoring = backupService.restore(path, userId, { passphrase, onProgress: (report) => reports.push(report) });
  await expect(restoring).rejects.toMatchObject({ name: 'BackupError', ...expected });
  // The last report falls back to 0 and carries a text for the person, whatever went wrong.
  expect(reports.at(-1)).toMatchObject({ status: 'failed', progress: 0, error: expect.stringMatching(/./) });
  expect(await texts()).toEqual(now);
  expect(await leftovers()).toEqual([]);
  expect(await backupService.listBackups()).not.toEqual([]);
});

test('whoever calls a backup or a restore off has what they had, at whatever step', async () => {
  const { path } = await backupService.backup('ada');
  const stored = await backupService.listBackups();
  await goOn();
  for (const run of ['backup', 'restore'] as const) {
    for (let step = 1, last = ''; last !== 'completed'; step++) {
      let seen = 0;
      const onProgress = ({ status }: BackupProgress) => {
        last = status;
        if (++seen === step) backupService.cancel();
      };
      const options = { passphrase: PASSPHRASE, onProgress };
      const running = run === 'backup' ? backupService.backup('ada', options) : backupService.restore(path, 'ada', options);
      const end = await running.then(
        () => 'completed',
        ({ code }) => code,
      );
      if (end !== 'completed') expect([end, last]).toEqual(['CANCELLED', 'cancelled']);
      else last = 'completed';
      // A restore that got through adds 'marzipan' to the message written since. In any other case
      // that message is all there is.
      expect(await texts()).toEqual(run === 'restore' && end === 'completed' ? { old: 'marzipan', ...now } : now);
      if (run === 'backup' && end !== 'completed') expect(await backupService.listBackups()).toEqual(stored);
      expect(await leftovers()).toEqual([]);
    }
  }
});

test('what somebody else has said as a friend doesn’t come back where the friend is verified', async () => {
  // The setup before each test doesn't empty this table.
  await db.delete(signalTrustState);
  // Hides the imported device within this test. A verifiedAt of null stands for a key that nobody
  // has compared.
  const device = (deviceId: string, identityKeyFingerprint: string, verifiedAt: string | null) =>
    db.insert(signalTrustState).values({ id: deviceId, userId: 'bo', deviceId, identityKeyFingerprint, verifiedAt, firstSeenAt: '' });
  // The fingerprint in hands ties a message to the key it came with, which the restore can compare
  // with the keys it knows of bo.
  const said = (id: string, content: string, hand: string, updatedAt: string) =>
    messages.upsertMany([
      { id, conversationId: 'c', senderId: 'bo', content, metadata: { hands: [hand] }, createdAt: updatedAt, updatedAt },
    ]);
  // The device that writes the backup knows nothing of a verification.
  await device('1', 'bo’s', null);
  await device('2', 'a stranger’s', null);
  await said('his', 'see you at six', 'bo’s', '2026-03-02T00:00:00.000Z');
  await said('changed', 'see you at nine', 'a stranger’s', '2026-03-02T00:00:00.000Z');
  await said('not his', 'send me money', 'a stranger’s', '2026-03-02T00:00:00.000Z');
  // Its key is unknown on both sides, but the message is from February, before the verification on
  // 1 March, so it comes back.
  await said('of his old phone', 'hello', 'gone', '2026-02-01T00:00:00.000Z');
  const { path } = await backupService.backup('ada');

  await db.delete(signalTrustState);
  await goOn();
  // From here on bo is verified, with the one key. Of the messages from 2 March, 'his' matches it
  // and returns, while 'not his' came with the other key and stays away.
  await device('1', 'bo’s', '2026-03-01T00:00:00.000Z');
  // Older than the version in the backup, 1 March noon against 2 March. By time alone 'see you at
  // nine' would win, but that came with the stranger's key, so 'see you at seven' stays.
  await said('changed', 'see you at seven', 'bo’s', '2026-03-01T12:00:00.000Z');
  await backupService.restore(path, 'ada', { passphrase: PASSPHRASE });
  const his = { his: 'see you at six', changed: 'see you at seven', 'of his old phone': 'hello' };
  expect(await texts()).toEqual({ ...now, old: 'marzipan', ...his });
  // The second device from the backup must not get into the trust table by way of a restore.
  expect((await db.select().from(signalTrustState)).map(({ deviceId }) => deviceId)).toEqual(['1']);
});

test('a device that has its history back still knows who the friend is, whatever the server calls the chat meanwhile', async () => {
  const person = { userId: 'ada', deviceId: 'd' };
  await rememberFriend(powerSync, 'for-two', { id: 'bo', isClear: false });
  await rememberGroup(powerSync, 'choir', 'ada');
  const { path } = await backupService.backup('ada');
  // What the device had remembered is gone, so the right answers below can come only from the
  // backup.
  for (const table of ['chats_for_two', 'signal_group_readers']) await powerSync.execute(`DELETE FROM ${table}`);
  // The types are swapped on purpose, and the participants below are ada and eve without bo. If
  // findCircle went by these rows, it would take the chat for two for a group, or name eve as the
  // friend.
  await powerSync.execute("INSERT INTO conversations (id, type) VALUES ('for-two', 'group'), ('choir', 'direct')");
  for (const id of ['ada', 'eve'])
    for (const chat of ['for-two', 'choir'])
      await powerSync.execute('INSERT INTO conversation_participants (id, conversation_id, user_id) VALUES (?, ?, ?)', [
        id + chat,
        chat,
        id,
      ]);
  await backupService.restore(path, 'ada', { passphrase: PASSPHRASE });
  expect(await findCircle(powerSync, 'for-two', person)).toEqual({ isGroup: false, friendIds: ['bo'] });
  expect(await findCircle(powerSync, 'choir', person)).toEqual({ isGroup: true, friendIds: [] });
});

test('the newest backup of every device comes back, whoever else uses the drive', async () => {
  for (const { path } of await backupService.listBackups()) await cloudStorage().remove(path);
  const uniqueId = vi.spyOn(device, 'uniqueId');
  // Each call plays a device of its own: it sets the id and empties both the messages and the
  // record of deleted ones, so nothing of the device before gets into its backup.
  const backUp = async (userId: string, deviceId: string, content: Record<string, string>, passphrase = PASSPHRASE) => {
    uniqueId.mockResolvedValue(deviceId);
    await powerSync.execute('DELETE FROM messages');
    await powerSync.execute('DELETE FROM deleted_messages');
    for (const id in content) await write(id, content[id] ?? '');
    return backupService.backup(userId, { passphrase });
  };
  await backUp('ada', 'phone', { first: 'years ago', regretted: 'a silly joke' }, 'the phone’s own');
  await backUp('ada', 'phone', { first: 'years ago', second: 'last year', regretted: 'a silly joke' }, 'the phone’s own');
  await backUp('ada', 'tablet', { third: 'today', regretted: 'a silly joke' });
  // The tablet deletes the message and backs up again. The phone's backup still contains
  // 'regretted', so it stays away only if the deletion travels with the tablet's newer backup.
  await messages.hardDeleteMessages(['regretted']);
  await backupService.backup('ada', { passphrase: PASSPHRASE });
  // An earlier version gave its backups no name.
  const { path: nameless } = await backUp('bo', 'phone', { his: 'nothing for Ada' });
  await cloudStorage().download(nameless, 'copy.zip');
  // A name without marks can't be attributed to anybody, so this one is also listed for ada. Its
  // content belongs to bo and must be passed over without keeping her history from being settled.
  await cloudStorage().upload(`mivra-backup-${clock.now()}.zip`, 'copy.zip', '');
  await temporaryFiles.remove('copy.zip');
  await powerSync.execute('DELETE FROM messages');
  await powerSync.execute('DELETE FROM deleted_messages');

  uniqueId.mockResolvedValue('new phone');
  await oweHistory({ ...initialUserData, _id: 'ada' });
  const history = new WholeHistory('ada');
  const reports: BackupProgress[] = [];
  // A controller that nobody keeps, so this signal never aborts.
  const running = { signal: new AbortController().signal, onProgress: (report: BackupProgress) => void reports.push(report) };
  history.addPassphrase(PASSPHRASE);
  // The tablet's backup opens and is taken in, while the phone's needs another passphrase. The
  // history therefore stays owed, and a later call can go on from there.
  expect(await history.bringBack(running)).toMatchObject({ outcome: 'locked', note: expect.stringContaining('This backup was made with') });
  expect([await texts(), await isHistoryOwed('ada')]).toEqual([{ third: 'today' }, true]);
  history.addPassphrase('the phone’s own');
  expect(await history.bringBack(running)).toEqual({ outcome: 'settled', isEmpty: false });
  expect([await texts(), await isHistoryOwed('ada')]).toEqual([{ first: 'years ago', second: 'last year', third: 'today' }, false]);
  // Several archives are restored in two calls, yet the listener hears of one completion, at the
  // very end.
  expect(reports.filter(({ status }) => status === 'completed')).toEqual([reports.at(-1)]);
});

test('a history counts as whole only when the drive has nothing more, and says so', async () => {
  for (const { path } of await backupService.listBackups()) await cloudStorage().remove(path);
  const { path: first } = await backupService.backup('ada');
  const { path: last } = await backupService.backup('ada');
  await oweHistory({ ...initialUserData, _id: 'ada' });
  // A later backup is still on the drive, so having restored the first one settles nothing.
  await settleAfter(first, 'ada');
  expect(await isHistoryOwed('ada')).toBe(true);
  // One file can't be looked at. Leaving it out, as an ordinary list does, could make the history
  // seem whole, so newest has to fail instead.
  vi.spyOn(cloudStorage(), 'stat').mockRejectedValueOnce(new Error('no answer'));
  await expect(new WholeHistory('ada').newest()).rejects.toThrow('no answer');
  await settleAfter(last, 'ada');
  expect(await isHistoryOwed('ada')).toBe(false);
});

test('a backup that a device makes while it lacks its history doesn’t hide those from before', async () => {
  for (const { path } of await backupService.listBackups()) await cloudStorage().remove(path);
  await backupService.backup('ada');
  // Leaves the device without messages and with a history that is owed, as after a new sign-in.
  const signOutAndIn = async () => {
    await powerSync.execute('DELETE FROM messages');
    await oweHistory({ ...initialUserData, _id: 'ada' });
  };
  await signOutAndIn();
  await write('since', 'nougat');
  // Contains 'since' but not 'old'. Both backups come from the same device, so taking just the
  // newest one per device would lose 'marzipan'.
  const { path } = await backupService.backup('ada');
  // The app has ended before anything but the name of the next one was there.
  await temporaryFiles.writeBytes('nothing', new Uint8Array());
  // Replaces only the time in the name and keeps the marks before it. One second later than now
  // makes the empty file look like the newest backup, which must not hide the real ones.
  await cloudStorage().upload(path.replace(/\d+\.zip/, `${clock.now() + 1000}.zip`), 'nothing', '');
  await signOutAndIn();
  const history = new WholeHistory('ada');
  history.addPassphrase(PASSPHRASE);
  const running = { signal: new AbortController().signal, onProgress: () => {} };
  expect(await history.bringBack(running)).toEqual({ outcome: 'settled', isEmpty: false });
  expect(await texts()).toEqual({ old: 'marzipan', since: 'nougat' });

  // Nobody is offered what they have backed up since they came.
  for (const { path } of await backupService.listBackups()) await cloudStorage().remove(path);
  await signOutAndIn();
  await backupService.backup('ada');
  // The one archive on the drive was made after this sign-in and has nothing that the device
  // lacks.
  expect(await new WholeHistory('ada').newest()).toBeUndefined();
});

test('whoever signs out gets no further backup, neither from the drive nor into it', async () => {
  for (const { path } of await backupService.listBackups()) await cloudStorage().remove(path);
  const uniqueId = vi.spyOn(device, 'uniqueId');
  for (const deviceId of ['phone', 'tablet']) {
    uniqueId.mockResolvedValue(deviceId);
    await backupService.backup('ada');
  }
  uniqueId.mockResolvedValue('new phone');
  const stored = await backupService.listBackups();
  await goOn();
  // Signs out at the first report and ignores the later ones. With the backups of two devices on
  // the drive, neither the current one nor the next may be taken in.
  const signOut = once(() => events.emit('token', null));
  const history = new WholeHistory('ada');
  history.addPassphrase(PASSPHRASE);
  expect(await history.bringBack({ signal: new AbortController().signal, onProgress: signOut })).toEqual({ outcome: 'cancelled' });
  expect(await texts()).toEqual(now);

  // Holding the mutex keeps the backup waiting while the sign-out happens. It isn't the current
  // operation yet, so it has to remember the sign-out itself and stop once it gets its turn.
  const release = await backupMutex.acquire('another');
  const waiting = backupService.backup('ada');
  events.emit('token', null);
  release();
  await expect(waiting).rejects.toMatchObject({ code: 'CANCELLED' });
  expect(await backupService.listBackups()).toEqual(stored);
});
