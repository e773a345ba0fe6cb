/*
 * Feeds sender key events through the distribution service with a real key store and database,
 * while the session cipher is replaced by a lookup table. A test fills `messages` with what a
 * ciphertext opens to, or the error it raises, then checks both the returned result and the key
 * that was stored. Refusals come in two forms: undefined for events that are passed over, and an
 * error for ciphertexts that can't be opened or parsed.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openDatabase } from '../../../test/open-database';
import { SessionBuilderService } from '../sessions/session-builder';
import { ProtocolError } from '../signal/protocol-error';
import { GroupEpochStore } from './group-epoch-store';
import { SenderKeyDistributionService } from './sender-key-distribution';
import { SignalSenderKeyStore } from './sender-key-store';

let opened: Awaited<ReturnType<typeof openDatabase>>;
beforeAll(async () => {
  opened = await openDatabase();
});
afterAll(() => opened.close());

/** Which ciphertexts a session opens, under the kind of message that they are. */
let messages: Record<string, string | Error> = {};
beforeEach(async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // A ciphertext missing under one kind fails as malformed, which makes the service go on to the
  // other kind instead of giving up.
  const open = (kind: string) => async (ciphertext: string) => {
    const found = messages[`${kind} ${ciphertext}`] ?? new ProtocolError('malformed', `no ${kind} message`);
    if (found instanceof Error) throw found;
    return { plaintext: new TextEncoder().encode(found), identity: 'ann’s laptop' };
  };
  const cipher = { decryptWhisperMessage: open('whisper'), decryptPreKeyWhisperMessage: open('prekey') };
  // The service builds its own session builder in its constructor, so the replacement has to sit
  // on the prototype.
  vi.spyOn(SessionBuilderService.prototype, 'getSessionCipher').mockReturnValue(cipher as never);
  // The tests share one database; a key left over from an earlier test would break those that
  // expect none.
  await new SignalSenderKeyStore(opened.db).deleteAllSenderKeys();
});

const sender = { conversationId: 'choir', senderUserId: 'ann', senderDeviceId: 'laptop' };
const event = { ...sender, ciphertext: 'c', messageType: 'whisper', groupEpoch: 2 };
const distribution = { senderKeyId: 12, iteration: 5, chainKey: 'Y2hhaW4=', publicSigningKey: 'cHVibGlj' };
/**
 * Its epoch differs from the event's on purpose: 3 here against 2 there, so the stored 3 shows
 * that the encrypted value wins.
 */
const payload = { type: 'sender_key_distribution', ...sender, groupEpoch: 3, distribution };
/**
 * The identity comes from the opened session message, not from the payload.
 */
const stored = {
  senderKeyId: 12,
  chainKey: 'Y2hhaW4=',
  publicSigningKey: 'cHVibGlj',
  iteration: 5,
  groupEpoch: 3,
  identity: 'ann’s laptop',
};
/**
 * Without a message type it is read as a whisper message, and without an epoch the payload's 3 is
 * the one that counts.
 */
const snake = { conversation_id: 'choir', sender_user_id: 'ann', sender_device_id: 'laptop', ciphertext: 'c' };

/**
 * `kind` is what the ciphertext really is, whatever `messageType` in the event claims. The key is
 * loaded afterwards in any case, so a refused event can be shown to have stored nothing.
 */
const receive = async (given: object, plaintext: object, kind = 'whisper') => {
  messages = { [`${kind} c`]: JSON.stringify(plaintext) };
  const result = await new SenderKeyDistributionService(opened.db).processReceivedDistribution(given as never);
  return { result, key: await new SignalSenderKeyStore(opened.db).loadSenderKey(sender) };
};

test.each<[what: string, given: object, plaintext: object, kind: string, key: object]>([
  ['as devices send it', event, payload, 'whisper', stored],
  ['within a message, in snake case', { message: snake }, payload, 'whisper', stored],
  ['a first message under the wrong name', event, payload, 'prekey', stored],
  ['a second one under the name of a first', { ...event, messageType: 'prekey' }, payload, 'whisper', stored],
  ['without a conversation around it', { ...event, conversationId: undefined }, payload, 'whisper', stored],
  ['with the epoch of the event', event, { ...payload, groupEpoch: undefined }, 'whisper', { ...stored, groupEpoch: 2 }],
  [
    'with older names and numbers as text',
    event,
    { ...payload, distribution: { chain_id: '12', chain_key: 'Y2hhaW4=', public_signing_key: 'cHVibGlj', iteration: '5' } },
    'whisper',
    stored,
  ],
])('a key arrives %s', async (_what, given, plaintext, kind, key) => {
  // The returned epoch is the higher of the received one and the device's own, so the exact number
  // is left to the epoch test below.
  expect(await receive(given, plaintext, kind)).toEqual({ result: { ...sender, groupEpoch: expect.any(Number) }, key });
});

// The last case stops before decryption because a required field is empty; the others open first
// and are refused for what the plaintext says.
test.each<[what: string, given: object, plaintext: object]>([
  ['says that another device sent it', event, { ...payload, senderDeviceId: 'phone' }],
  ['says that another person sent it', event, { ...payload, senderUserId: 'ben' }],
  ['belongs to another conversation', event, { ...payload, conversationId: 'band' }],
  ['is something else', event, { ...payload, type: 'text' }],
  ['has no signing key', event, { ...payload, distribution: { ...distribution, publicSigningKey: '' } }],
  ['has no sender', { ...event, senderDeviceId: '' }, payload],
])('what %s is ignored', async (_what, given, plaintext) => {
  expect(await receive(given, plaintext)).toEqual({ result: undefined, key: undefined });
});

test('a received number doesn’t move the epoch, and a key of an earlier one is kept', async () => {
  const epochs = new GroupEpochStore(opened.db);
  await epochs.setEpoch('choir', 4);
  // The result names the higher of 3 and 4, while the key keeps the 3 it was sent with.
  expect(await receive(event, payload)).toEqual({ result: { ...sender, groupEpoch: 4 }, key: stored });
  await receive(event, { ...payload, groupEpoch: 9 });
  expect(await epochs.getEpoch('choir')).toBe(4);
});

test('one that was read before is no failure; one that can’t be read says what was tried', async () => {
  const service = new SenderKeyDistributionService(opened.db);
  messages = { 'whisper c': new ProtocolError('repeated', 'read before') };
  // A repeated message ends the attempts at once, even though no key is stored yet.
  expect(await service.processReceivedDistribution(event)).toBeUndefined();
  // The session has moved on since, but the key is here.
  await receive(event, payload);
  // `receive` has replaced the table, so the failure must be set after it.
  messages = { 'whisper c': new ProtocolError('unknown-session', 'long ago') };
  // The stored key has epoch 3, which covers an event of epoch 3 but not one of epoch 4; the
  // latter goes on to the prekey attempt and fails.
  expect(await service.processReceivedDistribution({ ...event, groupEpoch: 3 })).toBeUndefined();
  await expect(service.processReceivedDistribution({ ...event, groupEpoch: 4 })).rejects.toThrow();
  // This failure doesn't consult the stored key, so the event is rejected although its epoch 2 is
  // below the stored 3.
  messages = { 'whisper c': new ProtocolError('no-session', 'never met') };
  await expect(service.processReceivedDistribution(event)).rejects.toMatchObject({
    code: 'SENDER_KEY_DISTRIBUTION_DECRYPT_FAILED',
    details: {
      attempts: [
        { stage: 'initial', messageType: 'whisper', error: 'never met' },
        { stage: 'initial', messageType: 'prekey', error: 'no prekey message' },
      ],
    },
  });
  // This one decrypts but isn't valid JSON, so it fails with a code of its own and no second kind
  // is tried.
  messages = { 'whisper c': '{' };
  await expect(service.processReceivedDistribution(event)).rejects.toMatchObject({ code: 'SENDER_KEY_DISTRIBUTION_INVALID_PAYLOAD' });
});
