/*
 * Runs the encryption service on four devices of two people against a real server and checks what
 * is sent, what can be read, and what happens to sessions and trust when identities change. A test
 * usually writes on one device, picks another device's entry out of the message and reads it
 * there. Requests pass through a wrapper that notes their paths in `asked` and turns away those
 * that match `refused`. The devices live through all tests and keep the keys of their last
 * reinstall, while sessions and trust states are emptied after each test.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { apiClient, RequestError } from '@/api/requests/api-client';
import { isUnanswered } from '@/api/requests/unanswered';
import { signalSessions, signalTrustState } from '@/data/schema/keys';
import { clock } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { secrets } from '@/platform/storage/secrets';
import { type RunningServer, startServer } from '../../../server/start';
import { type EncryptedDevice, encryptedDevice } from '../../../test/encrypted-device';
import { SignalSenderKeyStore } from '../groups/sender-key-store';
import { registerKeys } from '../keys/register-keys';
import { normalizeDeviceId } from './device-address';
import { type EncryptedMessage, EncryptionService, type RecipientCiphertext } from './encryption-service';
import type { SafetyNumber } from './safety-number';
import { SessionBuilderService } from './session-builder';

let server: RunningServer;
/** two devices of one person, two of another */
let [phone, browser, friend, tablet] = [] as unknown as [EncryptedDevice, EncryptedDevice, EncryptedDevice, EncryptedDevice];
/**
 * Paths of the requests that were let through, without what comes before '/api'. Refused ones are
 * not noted. A test empties it just before the step whose requests it wants to count.
 */
let asked: string[] = [];
/** paths that the server refuses */
let refused = /^$/;

beforeAll(async () => {
  server = await startServer();
  settings.serverUrl = server.url;
  const [one, two] = server.people.map(({ email }) => email) as [string, string];
  [phone, browser] = [await encryptedDevice(server, one, 'phone'), await encryptedDevice(server, one, 'browser')];
  [friend, tablet] = [await encryptedDevice(server, two, 'friend'), await encryptedDevice(server, two, 'tablet')];
  const { send } = apiClient;
  // Replaced by plain assignment and not by a spy, so that `restoreAllMocks` after each test
  // leaves it in place. A refused request gets its 400 here and never reaches the server.
  apiClient.send = async (request) => {
    // A URL that ends in '/api/devices' gives '/devices'. One without '/api' gives the empty
    // string, which is what the default pattern of `refused` matches.
    const path = request.url.split('/api')[1] ?? '';
    if (refused.test(path)) return { status: 400, statusText: '', headers: {}, text: '{}' };
    asked.push(path);
    return send(request);
  };
});
afterAll(async () => {
  for (const device of [phone, browser, friend, tablet]) await device.close();
  await server.close();
});

// The failures that these tests provoke would fill the output. The spies are lifted after each
// test and have to be set anew before the next.
beforeEach(() => {
  for (const channel of ['warn', 'error'] as const) vi.spyOn(console, channel).mockImplementation(() => {});
});
/** Afterwards they have never met. */
afterEach(async () => {
  vi.restoreAllMocks();
  // Matches nothing but an empty path, so the next test starts with every API path open.
  refused = /^$/;
  for (const { db } of [phone, browser, friend, tablet]) for (const table of [signalSessions, signalTrustState]) await db.delete(table);
});

/**
 * The device id alone is enough, as the four devices have different ones. The cast hides that a
 * device without an entry gives undefined.
 */
const entryFor = ({ recipients }: { recipients: RecipientCiphertext[] }, { deviceId }: EncryptedDevice) =>
  recipients.find((entry) => entry.deviceId === deviceId) as RecipientCiphertext;
const storedSessions = async ({ db }: EncryptedDevice) => (await db.select().from(signalSessions)).map(({ sessionState }) => sessionState);
/**
 * Trust states go by the device's number, so the id has to be converted first: 'friend' is no
 * number, and its hash makes it '2115464797'. Undefined means that no state is stored.
 */
const trustOf = (device: EncryptedDevice, other: EncryptedDevice) =>
  device.service.getTrustState(other.userId, normalizeDeviceId(other.deviceId)).then((state) => state?.trustLevel);
/**
 * Fetches the number that is current at this moment and confirms exactly that one. The check
 * inside makes a failed verification show here and not as a puzzling result later in the test.
 */
const verify = (device: EncryptedDevice, other: EncryptedDevice) =>
  device.on(async () => {
    const number = (await device.service.getSafetyNumber(other.userId)) as SafetyNumber;
    expect(await device.service.setUserVerified(other.userId, number, true)).toBe(true);
  });
/**
 * Agrees to whatever identities the device has stored at this moment for 'friend' and 'tablet', so
 * `other` has to be their owner. A device without a stored state adds nothing to the list. An
 * identity that shows up later isn't covered.
 */
const agree = async (device: EncryptedDevice, other: EncryptedDevice) => {
  const states = [friend, tablet].map(({ deviceId }) => device.service.getTrustState(other.userId, normalizeDeviceId(deviceId)));
  const shown = (await Promise.all(states)).flatMap((state) => state?.fingerprint ?? []);
  await device.service.agreeToIdentities(other.userId, shown);
};
/**
 * The device id stays and the keys are replaced, both on the device and at the server. To the
 * others it is the same device with another identity, which they don't learn of by this call.
 */
const reinstall = (device: EncryptedDevice) =>
  device.on(async () => {
    await device.keys.clearAndRegenerateKeys();
    await registerKeys(device.keys, device.deviceId);
  });
const bundlesAsked = () => asked.filter((path) => path.startsWith('/keys/bundle')).length;

test('a text reaches every device of the recipient and the sender’s others; only the first sets the sessions up', async () => {
  const first = await phone.write('hello', friend.userId);
  expect(first).toMatchObject({ senderId: phone.userId, senderDeviceId: 'phone', encryptionVersion: 1, type: 'text' });
  // The recipient's devices come first, then the writer's other one. The writing phone gets no
  // entry.
  expect(first.recipients.map(({ deviceId, messageType }) => [deviceId, messageType])).toEqual([
    ['friend', 'prekey'],
    ['tablet', 'prekey'],
    ['browser', 'prekey'],
  ]);
  // Nobody has read the first message yet, and still the second doesn't repeat the set-up. That is
  // why the loop below has to read the first one before the second on each device.
  const second = await phone.write('again', friend.userId);
  expect(second.recipients.map(({ messageType }) => messageType)).toEqual(['whisper', 'whisper', 'whisper']);
  for (const device of [friend, tablet, browser]) {
    expect(await device.read(entryFor(first, device), phone)).toBe('hello');
    expect(await device.read(entryFor(second, device), phone)).toBe('again');
  }
  expect(await phone.read(entryFor(await friend.write('reply', phone.userId), phone), friend)).toBe('reply');
});

test('what only the sender’s own devices could read was not sent; one silent device of the recipient stops nothing', async () => {
  // The browser's keys can still be fetched, so one entry would be possible. The message has to
  // fail all the same, since the recipient would get nothing.
  refused = /bundle.*(friend|tablet)$/;
  await expect(phone.write('hello', friend.userId)).rejects.toMatchObject({ code: 'ENCRYPTION_FAILED' });
  refused = /bundle.*tablet$/;
  expect((await phone.write('hello', friend.userId)).recipients.map(({ deviceId }) => deviceId)).toEqual(['friend', 'browser']);
  await expect(phone.write('hello', 'nobody')).rejects.toMatchObject({ code: 'NO_RECIPIENT_DEVICES' });
});

test('messages written at the same moment, by two services, share one session and no key', async () => {
  // Both services work on the same database, so what keeps them apart can't be state inside one
  // instance. Even texts go through the first, odd ones through the second.
  const services = [phone.service, new EncryptionService(phone.db, phone.userId, phone.deviceId)];
  const texts = Array.from({ length: 12 }, (_, at) => `${at}`);
  const write = (text: string, at: number) =>
    phone.on(() => services[at % 2]?.encryptMessage({ type: 'text', content: text }, friend.userId, 'conversation', text));
  asked = [];
  const entries = (await Promise.all(texts.map(write))).map((message) => entryFor(message as EncryptedMessage, friend));
  // Each service may ask once for the friend's keys, which makes two requests at most for twelve
  // messages.
  expect(asked.filter((path) => path.endsWith('/friend')).length).toBeLessThanOrEqual(services.length);
  // 'prekey' sorts before 'whisper', so the message with the set-up comes first, whichever text it
  // carries. Exactly one of the twelve may be of that kind, and it has to be read before the other
  // eleven.
  const [first, ...later] = entries.sort((a, b) => a.messageType.localeCompare(b.messageType));
  expect([first?.messageType, new Set(later.map(({ messageType }) => messageType))]).toEqual(['prekey', new Set(['whisper'])]);
  const read = [];
  for (const entry of [first, ...later]) read.push(await friend.read(entry as RecipientCiphertext, phone));
  expect(read.sort()).toEqual(texts.sort());
});

test('messages that are opened together take one transaction, and each has its own end', async () => {
  // Sets the session up beforehand, so that the twelve messages below need nothing but that
  // session.
  await friend.read(entryFor(await phone.write('first', friend.userId), friend), phone);
  const texts = Array.from({ length: 12 }, (_, at) => `${at}`);
  const entries: RecipientCiphertext[] = [];
  for (const text of texts) entries.push(entryFor(await phone.write(text, friend.userId), friend));
  const { ciphertext } = entries[5] as RecipientCiphertext;
  // The last character becomes 'a', or 'b' if it was 'a' already, so the copy differs from the
  // original in every case.
  const forged = { ...entries[5], ciphertext: `${ciphertext.slice(0, -1)}${ciphertext.endsWith('a') ? 'b' : 'a'}` } as RecipientCiphertext;
  const transactions = vi.spyOn(friend.db, 'transaction');
  const read = await Promise.all([...entries.slice(0, 5), forged, ...entries].map((entry) => friend.read(entry, phone).catch(() => null)));
  // Eighteen reads: texts 0 to 4 open, the forged 5 fails, the repeated 0 to 4 fail because they
  // have been read, and 5 to 11 open. The genuine 5 shows that a forged copy uses up nothing.
  expect(read).toEqual([...texts.slice(0, 5), null, ...Array(5).fill(null), ...texts.slice(5)]);
  // Fewer than six transactions for eighteen reads, so they can't have taken one each.
  expect(transactions.mock.calls.length).toBeLessThan(entries.length / 2);

  // What can't be stored has not been read: it opens the next time.
  const last = entryFor(await phone.write('last', friend.userId), friend);
  transactions.mockRejectedValueOnce(new Error('disk full'));
  await expect(friend.read(last, phone)).rejects.toMatchObject({ code: 'DECRYPTION_FAILED' });
  expect(await friend.read(last, phone)).toBe('last');
});

test('after a reinstall the device is written to and read again, and is no longer verified', async () => {
  await friend.read(entryFor(await phone.write('hello', friend.userId), friend), phone);
  await phone.read(entryFor(await friend.write('hi', phone.userId), phone), friend);
  // Written on the old session and left unread until the new identity is known.
  const onItsWay = entryFor(await friend.write('written before', phone.userId), phone);
  await verify(phone, friend);

  await reinstall(friend);
  // To the new installation this is a message of a session that it never had.
  const lost = entryFor(await phone.write('to the old one', friend.userId), friend);
  await expect(friend.read(lost, phone)).rejects.toMatchObject({
    code: 'DIRECT_SESSION_RESET_REQUIRED',
    details: { senderUserId: phone.userId, senderDeviceId: 'phone', messageType: 'whisper', hadExistingSession: false },
  });
  // The phone has seen nothing of the reinstall yet. A device that can't read a message doesn't
  // change what the sender thinks of it.
  expect(await trustOf(phone, friend)).toBe('verified');
  // Its own first message shows the new identity.
  expect(await phone.read(entryFor(await friend.write('I am back', phone.userId), phone), friend)).toBe('I am back');
  expect(await trustOf(phone, friend)).toBe('unverified');
  // The new identity hasn't thrown the former session away, so a late message still opens. This
  // ends once the new identity is verified, as a test further down shows.
  expect(await phone.read(onItsWay, friend)).toBe('written before');
  // Somebody once verified has changed, so the phone may write again only after this step.
  await agree(phone, friend);
  expect(await friend.read(entryFor(await phone.write('welcome', friend.userId), friend), phone)).toBe('welcome');
});

test('of somebody verified with one device each new identity is asked about, and not only the first', async () => {
  refused = /bundle.*tablet$/;
  await friend.read(entryFor(await phone.write('1', friend.userId), friend), phone);
  await verify(phone, friend);
  for (const id of ['2', '3', '4']) {
    await reinstall(friend);
    const next = await phone.on(() => phone.service.getRemoteIdentityKey(friend.userId, 'friend'));
    // Agreement holds for one identity. If it were remembered for the device, the write would go
    // through in the second round instead of being rejected.
    await phone.service.handleIdentityKeyChange(friend.userId, normalizeDeviceId('friend'), next as Uint8Array<ArrayBuffer>);
    await expect(phone.write(id, friend.userId), id).rejects.toMatchObject({ reason: 'not-agreed', userId: friend.userId });
    await agree(phone, friend);
  }
});

test('devices that the server keeps to itself while numbers are compared are asked about once it names them again', async () => {
  const readers = async (text: string) => (await phone.write(text, friend.userId)).recipients.map(({ deviceId }) => deviceId);
  expect(await readers('1')).toEqual(['friend', 'tablet', 'browser']);
  // Gives the phone a group key from both devices, tied to the identity that it knows for each, to
  // see which of them outlasts the verification.
  const groupKeys = new SignalSenderKeyStore(phone.db);
  for (const { userId: senderUserId, deviceId: senderDeviceId } of [friend, tablet]) {
    const { fingerprint: identity } = (await phone.service.getTrustState(senderUserId, normalizeDeviceId(senderDeviceId))) ?? {};
    const key = { senderKeyId: 1, chainKey: '', publicSigningKey: '', iteration: 0, identity };
    await groupKeys.storeSenderKey({ conversationId: 'group', senderUserId, senderDeviceId }, key);
  }
  // Taken before the spy is set, or the mock would call itself.
  const { send } = apiClient;
  const hiding = vi.spyOn(apiClient, 'send').mockImplementation(async (request) => {
    const answer = await send(request);
    if (!request.url.endsWith('/devices')) return answer;
    const devices = JSON.parse(answer.text).devices.filter(({ deviceId }: EncryptedDevice) => !['tablet', 'browser'].includes(deviceId));
    return { ...answer, text: JSON.stringify({ devices }) };
  });
  await verify(phone, friend);
  expect(await readers('2')).toEqual(['friend']);
  // The numbers were compared while the tablet was hidden, so its group key is gone as well and
  // not just its place among the recipients.
  expect(await groupKeys.getSenderDeviceIdsForUser('group', friend.userId)).toEqual(['friend']);
  hiding.mockRestore();
  // Without this the service could go on with the list of devices that it has already fetched.
  phone.service.forgetDevices(friend.userId);
  await expect(readers('3')).rejects.toMatchObject({ reason: 'not-agreed', userId: friend.userId });
  await agree(phone, friend);
  // The browser is still missing: it was hidden too, and `agree` covered the friend's devices but
  // not the writer's own.
  expect(await readers('3')).toEqual(['friend', 'tablet']);
});

test('nothing leaves for the new identity of somebody verified, nor for a device they never had, before the writer has agreed', async () => {
  refused = /bundle.*tablet$/;
  await friend.read(entryFor(await phone.write('1', friend.userId), friend), phone);
  await verify(phone, friend);
  const again = (id: string) =>
    phone.on(() =>
      phone.service.encryptMessageForDevice({ type: 'text', content: id }, friend.userId, 'friend', 'c', id, { forceSessionRebuild: true }),
    );
  // The expectation is attached before the sessions are read, so that an early rejection already
  // has a handler. What comes back are the sessions as read before the failure was awaited, for
  // comparison with those stored afterwards.
  const isWithheld = async (message: Promise<unknown>) => {
    const refused = expect(message).rejects.toMatchObject({ reason: 'not-agreed', userId: friend.userId });
    const sessions = await storedSessions(phone);
    await refused;
    return sessions;
  };

  // A device more than they had: somebody else may have added it.
  refused = /^$/;
  await isWithheld(phone.write('2', friend.userId));
  asked = [];
  // Whatever is tried again while it waits uses up no key.
  expect(await isWithheld(phone.write('2', friend.userId))).toEqual(await storedSessions(phone));
  expect(bundlesAsked()).toBe(0);
  await agree(phone, friend);
  expect(await friend.read(entryFor(await phone.write('2', friend.userId), friend), phone)).toBe('2');

  await reinstall(friend);
  await isWithheld(again('2'));
  await isWithheld(phone.write('3', friend.userId));
  // The same rule has to hold for whoever takes a cipher directly and goes round the encryption
  // service.
  await isWithheld(new SessionBuilderService(phone.db).getSessionCipher(friend.userId, 'friend').encrypt(new Uint8Array(1)));
  const former = (await phone.service.getTrustState(friend.userId, normalizeDeviceId('friend')))?.fingerprint as string;
  await reinstall(friend);
  // Called for its effect, not its result: the phone learns of the second reinstall by it, which
  // makes `former` outdated.
  await phone.on(() => phone.service.getSafetyNumber(friend.userId));
  // What the writer agreed to is no longer there.
  await phone.service.agreeToIdentities(friend.userId, [former]);
  await isWithheld(phone.write('3', friend.userId));
  await agree(phone, friend);
  expect(await friend.read(entryFor(await phone.write('3', friend.userId), friend), phone)).toBe('3');

  // Another identity that shows only while the message is encrypted holds it back from all, or it would count as sent.
  await verify(phone, friend);
  await reinstall(friend);
  const next = (await phone.on(() => phone.service.getRemoteIdentityKey(friend.userId, 'friend'))) as Uint8Array<ArrayBuffer>;
  await phone.service.handleIdentityKeyChange(friend.userId, normalizeDeviceId('friend'), next);
  await agree(phone, friend);
  // The phone has agreed to the identity of the reinstall before this one. It meets the newest
  // when it fetches keys for the new session, after the recipients were chosen.
  await reinstall(friend);
  await isWithheld(phone.write('4', friend.userId));
});

test('to a new device of their own who has verified somebody gives nothing unasked, and everybody else gets their messages', async () => {
  const readers = async (text: string) => (await phone.write(text, friend.userId)).recipients.map(({ deviceId }) => deviceId);
  // The phone mustn't come to know its owner's browser before the friend is verified.
  refused = /bundle.*browser$/;
  await readers('1');
  await verify(phone, friend);
  refused = /^$/;
  expect(await readers('2')).toEqual(['friend', 'tablet']);
  asked = [];
  // The entries are evaluated from left to right, so the count is taken after the message. Zero
  // means that the waiting browser doesn't cost a request for keys with each message.
  expect([await readers('3'), bundlesAsked()]).toEqual([['friend', 'tablet'], 0]);
  const shown = await phone.service.getTrustState(phone.userId, normalizeDeviceId('browser'));
  await phone.service.agreeToIdentities(phone.userId, [shown?.fingerprint ?? '']);
  expect(await readers('4')).toEqual(['friend', 'tablet', 'browser']);
});

test('a new identity gets again only what was written after the last message that the former one has read', async () => {
  const again = async (id: string, { deviceId }: EncryptedDevice) => {
    const payload = { type: 'text', content: id };
    const send = () => phone.service.encryptMessageForDevice(payload, friend.userId, deviceId, 'c', id, { forceSessionRebuild: true });
    return (await phone.on(send)).recipients[0] as RecipientCiphertext;
  };
  const readBefore = { reason: 'read-before', userId: friend.userId };
  // The friend reads 1 and 2 and answers, reads 3 and 4 and answers, and 5 stays unread. The
  // second answer is the boundary: 1 to 4 lie before it, 5 after.
  for (const id of ['1', '2']) await friend.read(entryFor(await phone.write(id, friend.userId), friend), phone);
  await phone.read(entryFor(await friend.write('an answer', phone.userId), phone), friend);
  for (const id of ['3', '4']) await friend.read(entryFor(await phone.write(id, friend.userId), friend), phone);
  await phone.read(entryFor(await friend.write('another', phone.userId), phone), friend);
  await phone.write('5', friend.userId);
  // The same identity has only lost it.
  expect(await friend.read(await again('1', friend), phone)).toBe('1');

  const now = Date.now();
  // Puts the reinstalls a minute after the messages, for all code that takes its time from
  // `clock`.
  const later = vi.spyOn(clock, 'now').mockReturnValue(now + 60_000);
  for (const device of [friend, tablet]) await reinstall(device);
  for (const id of ['1', '3']) await expect(again(id, friend)).rejects.toMatchObject(readBefore);
  expect(await friend.read(await again('5', friend), phone)).toBe('5');
  // The tablet has never answered, but what its owner has read elsewhere is there.
  await expect(again('2', tablet)).rejects.toMatchObject(readBefore);
  expect(await tablet.read(await again('5', tablet), phone)).toBe('5');
  // Who comes with yet another identity finds nothing reopened.
  later.mockReturnValue(now + 120_000);
  // The boundary stays where the former identities left it. If each new identity started from
  // nothing, message 3 could be fetched by reinstalling twice.
  await reinstall(friend);
  await expect(again('3', friend)).rejects.toMatchObject(readBefore);
});

test('an identity that was seen elsewhere gets a new session before the next message', async () => {
  await phone.write('hello', friend.userId);
  await reinstall(friend);
  const identityKey = (await phone.on(() => phone.service.getRemoteIdentityKey(friend.userId, 'friend'))) as Uint8Array<ArrayBuffer>;
  expect(await phone.service.handleIdentityKeyChange(friend.userId, normalizeDeviceId('friend'), identityKey)).toBe(true);
  // The result tells whether the identity was new, so the same key a second time gives false.
  expect(await phone.service.handleIdentityKeyChange(friend.userId, normalizeDeviceId('friend'), identityKey)).toBe(false);
  const message = entryFor(await phone.write('to the new one', friend.userId), friend);
  // A session was there from the first message, but it belongs to the former identity, so this one
  // has to carry a set-up again.
  expect(message.messageType).toBe('prekey');
  expect(await friend.read(message, phone)).toBe('to the new one');
});

test('once an identity is verified, nobody writes in the device’s name on a session of another one', async () => {
  await friend.read(entryFor(await phone.write('hello', friend.userId), friend), phone);
  const [one, two] = [entryFor(await friend.write('one', phone.userId), phone), entryFor(await friend.write('two', phone.userId), phone)];
  await reinstall(friend);
  const identityKey = (await phone.on(() => phone.service.getRemoteIdentityKey(friend.userId, 'friend'))) as Uint8Array<ArrayBuffer>;
  await phone.service.handleIdentityKeyChange(friend.userId, normalizeDeviceId('friend'), identityKey);
  // The new identity is known but not verified, so a message on the former session still opens.
  // After `verify`, 'two' from that same session is turned away.
  expect(await phone.read(one, friend)).toBe('one');
  await verify(phone, friend);
  await expect(phone.read(two, friend)).rejects.toMatchObject({ code: 'DIRECT_SESSION_RESET_REQUIRED' });
  const genuine = entryFor(await friend.write('three', phone.userId), phone);
  expect([await phone.read(genuine, friend), await trustOf(phone, friend)]).toEqual(['three', 'verified']);
});

test('a new session that the network is too weak for fails the message only for now', async () => {
  await phone.write('hello', friend.userId);
  for (const { userId, deviceId } of [friend, tablet])
    await phone.service.handleIdentityKeyChange(userId, normalizeDeviceId(deviceId), new Uint8Array(33));
  vi.spyOn(apiClient, 'get').mockRejectedValue(new RequestError('no network'));
  const failure = await phone.write('from a tunnel', friend.userId).catch((reason) => reason);
  // The code is the same as for a final failure. `isUnanswered` is what tells the caller that
  // trying again later makes sense.
  expect([failure.code, isUnanswered(failure)]).toEqual(['ENCRYPTION_FAILED', true]);
});

test('a first message for prekeys that are gone is asked for again, not lost', async () => {
  const early = entryFor(await phone.write('early', friend.userId), friend);
  await reinstall(friend);
  const before = await storedSessions(friend);
  await expect(friend.read(early, phone)).rejects.toMatchObject({ code: 'DIRECT_SESSION_RESET_REQUIRED' });
  // A message that can't be opened leaves no trace: no session has changed, and the identity it
  // shows isn't stored either.
  expect(await storedSessions(friend)).toEqual(before);
  expect(await trustOf(friend, phone)).toBeUndefined();
});

test('a repetition, a locked key store and a missing network rebuild nothing', async () => {
  const [first, second] = [
    entryFor(await phone.write('one', friend.userId), friend),
    entryFor(await phone.write('two', friend.userId), friend),
  ];

  // A locked key store says nothing about the message, so the answer is a plain failure and no
  // request for a reset. No session is begun and no keys are fetched.
  const read = vi.spyOn(secrets, 'read').mockRejectedValue(new Error('locked'));
  asked = [];
  await expect(friend.read(first, phone)).rejects.toMatchObject({ code: 'DECRYPTION_FAILED' });
  expect([await storedSessions(friend), bundlesAsked()]).toEqual([[], 0]);
  read.mockRestore();

  // The second message has no set-up and finds no session, so a new one would be started. The keys
  // for it are refused, and nothing half-made may be stored.
  refused = /bundle/;
  await expect(friend.read(second, phone)).rejects.toMatchObject({ code: 'DIRECT_SESSION_RESET_REQUIRED' });
  expect(await storedSessions(friend)).toEqual([]);
  refused = /^$/;

  expect([await friend.read(first, phone), await friend.read(second, phone)]).toEqual(['one', 'two']);
  const before = await storedSessions(friend);
  asked = [];
  // Repetitions fail with the general message and must neither change the sessions nor fetch keys,
  // or each duplicate would cost a new session.
  for (const repeated of [first, second]) await expect(friend.read(repeated, phone)).rejects.toThrow('Failed to decrypt message from');
  expect([await storedSessions(friend), bundlesAsked()]).toEqual([before, 0]);
});

test('who was never written to by a device sets up one new session when its messages can’t be read', async () => {
  // This one carries the set-up and is thrown away, so the three that follow belong to a session
  // unknown to the friend.
  await phone.write('the first, which gets lost', friend.userId);
  const later = [];
  for (const text of ['one', 'two', 'three']) later.push(entryFor(await phone.write(text, friend.userId), friend));
  asked = [];
  for (const entry of later) await expect(friend.read(entry, phone)).rejects.toMatchObject({ code: 'DIRECT_SESSION_RESET_REQUIRED' });
  // The first failure starts a session that stays unused. The next two find it waiting and ask for
  // no further keys.
  expect(bundlesAsked()).toBe(1);
  const answer = entryFor(await friend.write('what?', phone.userId), phone);
  expect(answer.messageType).toBe('prekey');
  expect(await phone.read(answer, friend)).toBe('what?');
});

test('entries under a wrong or unknown name', async () => {
  const first = entryFor(await phone.write('one', friend.userId), friend);
  // The label is wrong but the content is a genuine first message, and it still opens. The
  // opposite mistake below fails without asking for a new session.
  expect(await friend.read({ ...first, messageType: 'whisper' }, phone)).toBe('one');
  const second = entryFor(await phone.write('two', friend.userId), friend);
  asked = [];
  await expect(friend.read({ ...second, messageType: 'prekey' }, phone)).rejects.toMatchObject({ code: 'DECRYPTION_FAILED' });
  await expect(friend.read({ ...first, messageType: 'telegram' as 'whisper' }, phone)).rejects.toMatchObject({ code: 'DECRYPTION_FAILED' });
  expect(bundlesAsked()).toBe(0);
});

test('what was encrypted as no payload is named without quoting it', async () => {
  const plaintext = new TextEncoder().encode('secret words');
  const entry = (await phone.on(() => phone.service.encryptForSession(plaintext, friend.userId, 'friend', true))) as RecipientCiphertext;
  // The text is decrypted properly and fails as JSON afterwards. Hence a SyntaxError without a
  // code, which no caller can mistake for a failed decryption.
  const failure = (await friend.read(entry, phone).catch((reason) => reason)) as Error;
  expect(failure).toBeInstanceOf(SyntaxError);
  expect(failure).not.toHaveProperty('code');
  // The stack includes the message, and a JSON parser may quote its input there.
  expect(failure.stack).not.toContain('secret');
});

test('whether someone can be written to is asked without ever failing', async () => {
  const ask = () =>
    phone.on(() => Promise.all([phone.service.canEncrypt(friend.userId), phone.service.hasSessionsWithUser(friend.userId)]));
  expect(await ask()).toEqual([true, false]);
  await phone.on(() => phone.service.preEstablishSessions(friend.userId));
  expect(await ask()).toEqual([true, true]);
  refused = /devices/;
  // The sessions from the step before are still stored, yet both answers are false when the
  // devices can't be listed. The refusal must not come through as an exception.
  expect(await ask()).toEqual([false, false]);
});
