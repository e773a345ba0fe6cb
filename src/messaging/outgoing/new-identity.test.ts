/*
 * Runs several people's devices against one running server and checks what a device still gets
 * once keys, devices or participants have changed. The server, Mara, Jonas and their direct chat
 * are made once and shared, so the tests depend on their order: the last one asks for 'old
 * secret', which the first one writes. Messages are written on Mara's device, while spies on her
 * encryption and redelivery show what it tried and what it gave away. What arrived is read from
 * the receiver's database, what became of a message on the sender's side from Mara's store.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from '@/chat/chat-message';
import type { KeyDistributionService } from '@/crypto/groups/key-distribution';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { registerKeys } from '@/crypto/keys/register-keys';
import { createEncryptedPayload } from '@/crypto/payload-codec';
import { normalizeDeviceId } from '@/crypto/sessions/device-address';
import type { SafetyNumber } from '@/crypto/sessions/safety-number';
import { clock } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { request, soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
/**
 * Id of the direct chat between Mara and Jonas, which the helpers below read as well.
 */
let chat: string;

beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  const conversation = { type: 'direct', participants: [jonas.userId] };
  chat = (await request(server, 'POST', '/api/conversations', conversation, mara.store.getState().userToken)).body.id;
  for (const device of [mara, jonas]) {
    device.goOnline();
    // The conversation is created on the server and reaches a device by sync, so opening it has to
    // wait for its row.
    await soon(async () => expect(await device.device.conversations.getConversation(chat)).toBeDefined());
    await soon(() => expect(device.connection.getState().isConnected).toBe(true));
    device.openConversation(chat);
  }
});
// Devices close first, one after the other, while the server can still answer them.
afterAll(async () => {
  for (const device of [mara, jonas]) await device.close();
  await server.close();
});
beforeEach(() => {
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

/**
 * The database gives the newest message first; turned round, the texts compare in the order of
 * writing.
 */
const texts = async ({ device }: ChattingDevice) =>
  (await device.messages.getMessagesByConversation(chat)).map(({ content }) => content).reverse();
/**
 * Looks at what is on Mara's screen, not in her database, so the status is the one she sees. Gives
 * undefined for a text that isn't there.
 */
const find = (content: string) => mara.store.getState().messages[chat]?.find((message) => message.content === content);

/** What was really sent again: a redelivery for nobody says no. */
const given = ({ mock }: { mock: { calls: Parameters<KeyDistributionService['sendDirectMessageRedelivery']>[] } }) =>
  mock.calls.flatMap(([, , , { id, recipients }]) => (recipients.length ? [id] : []));

/** The same device with other keys: a new installation, or somebody whom the server lets speak for it. */
const withOtherKeys = () =>
  jonas.on(async () => {
    // User id and device id stay as they were and only the keys are replaced, so the others meet a
    // known address with an unknown identity.
    const keys = new KeyGenerationService(jonas.db);
    await keys.clearAndRegenerateKeys();
    await registerKeys(keys, jonas.deviceId);
  });

test('who comes with another identity gets nothing that was read before, and of somebody verified nothing unasked', async () => {
  await mara.say(chat, 'old secret');
  await soon(async () => expect(await texts(jonas)).toEqual(['old secret']));
  await jonas.say(chat, 'safe with me');
  await soon(async () => expect(await texts(mara)).toEqual(['old secret', 'safe with me']));
  const { encryption } = mara.device;
  const number = (await mara.on(() => encryption.getSafetyNumber(jonas.userId))) as SafetyNumber;
  // Verification makes this the strict case: from here on a changed identity of Jonas needs Mara's
  // consent before anything goes to it.
  expect(await mara.on(() => encryption.setUserVerified(jonas.userId, number, true))).toBe(true);

  await withOtherKeys();
  const { now } = clock;
  // The real function was taken out before the spy replaced it, or the mock would call itself.
  // Time still moves on, 60 seconds ahead.
  vi.spyOn(clock, 'now').mockImplementation(() => now() + 60_000);
  const sent = vi.spyOn(mara.device.groups.distribution, 'sendDirectMessageRedelivery');
  // A spy without an implementation of its own calls through, so encryption is really tried and
  // fails or succeeds as usual.
  const asked = vi.spyOn(encryption, 'encryptMessageForDevice');
  // Written for the former identity, it can't be read by the present one, which asks for it.
  await mara.say(chat, 'for your eyes');
  await soon(() => expect(asked).toHaveBeenCalled());
  await mara.say(chat, 'and this');
  // Held back, not refused: writing it doesn't throw, and 'sending' is the status with which a
  // later retry picks it up.
  expect(find('and this')).toMatchObject({ status: 'sending' });
  const secret = find('old secret');
  await jonas.askFor(secret as ChatMessage);
  // Waits until the request has got as far as the encryption. Without this, the next check would
  // pass merely because nothing had happened yet.
  await soon(() => expect(asked.mock.calls.map(([{ content }]) => content)).toContain('old secret'));
  expect(sent).not.toHaveBeenCalled();
  expect(await texts(jonas)).toEqual(['old secret', 'safe with me']);

  const shown = await encryption.getTrustState(jonas.userId, normalizeDeviceId(jonas.deviceId));
  await encryption.agreeToIdentities(jonas.userId, [shown?.fingerprint ?? '']);
  // The two texts take different ways: 'for your eyes' had left already and comes as a redelivery,
  // 'and this' never left and goes with the retry.
  await mara.on(() => {
    mara.listener.releaseFor(jonas.userId);
    return mara.service.retryPendingMessages();
  });
  await soon(async () => expect(await texts(jonas)).toEqual(['old secret', 'safe with me', 'for your eyes', 'and this']));
  // 'old secret' was asked for too, but isn't among the redeliveries even after the consent, since
  // it was read under the former identity.
  expect(given(sent)).toEqual([find('for your eyes')?.id]);
}, 60_000);

test('a device that signs in with one’s own account gets what is written from then on once one agrees, and nothing of before by asking for it', async () => {
  for (const text of ['long ago', 'lately']) await mara.say(chat, text);
  // Counts from `Date.now`, not from `clock`, so an earlier mock of the clock can't add to it.
  vi.spyOn(clock, 'now').mockImplementation(() => Date.now() + 120_000);
  // The last look at who is there, before somebody is added.
  mara.device.encryption.clearAll();
  await mara.say(chat, 'just now');
  // Same account as the phone, another device: for Mara's phone it is a new identity of her own.
  const tablet = await chattingDevice(server, 'mara@mivra.example', 'mara-tablet');
  tablet.goOnline();
  await soon(() => expect(tablet.connection.getState().isConnected).toBe(true));
  const asked = vi.spyOn(mara.device.messages, 'getMessage');
  const sent = vi.spyOn(mara.device.groups.distribution, 'sendDirectMessageRedelivery');
  // Spying on a method that is already spied on can give the same mock, with the calls of the test
  // before, which would be counted at the end.
  sent.mockClear();
  const askFor = async (content: string) => {
    const message = find(content);
    await tablet.askFor(message as ChatMessage);
    await soon(() => expect(asked).toHaveBeenCalledWith(message?.id));
  };
  await askFor('long ago');
  mara.device.encryption.clearAll();
  await mara.say(chat, 'from the phone');
  // Unlike with the verified Jonas, a new device of one's own doesn't hold the message back: it
  // leaves, and the tablet just goes without.
  expect(find('from the phone')).toMatchObject({ status: 'sent' });
  expect(await texts(tablet)).toEqual([]);
  const { encryption } = mara.device;
  const met = await encryption.getTrustState(mara.userId, normalizeDeviceId(tablet.deviceId));
  await encryption.agreeToIdentities(mara.userId, [met?.fingerprint ?? '']);
  mara.listener.releaseFor(mara.userId);
  await askFor('from the phone');
  await soon(async () => expect(await texts(tablet)).toEqual(['from the phone']));
  await askFor('lately');
  await askFor('from the phone');
  await soon(() => expect(sent).toHaveBeenCalled());
  // Three requests follow the consent, yet one id is given: 'lately' is older than the tablet, and
  // the repeated request adds nothing.
  expect(given(sent)).toEqual([find('from the phone')?.id]);
  await tablet.close();
}, 60_000);

test('a chat for two stays with the two who wrote in it, whoever is named there later', async () => {
  const amina = await chattingDevice(server, 'amina@mivra.example', 'amina-phone');
  const forged = {
    id: newId(),
    conversationId: chat,
    type: 'text',
    content: 'It’s me, Jonas',
    senderId: amina.userId,
    createdAt: clock.iso(),
  };
  // Amina encrypts with her own keys for Mara, naming a chat that isn't hers and Jonas in the
  // text.
  const { message } = await amina.on(() => createEncryptedPayload(amina.device.encryption, forged as never, mara.userId));
  expect(await mara.on(() => mara.listener.incoming.receive([message], chat))).toEqual([]);
  expect(await texts(mara)).not.toContain(forged.content);

  const encrypted = vi.spyOn(mara.device.encryption, 'encryptMessage');
  const before = encrypted.mock.calls.length;
  // What the sync stream could bring.
  await mara.sync.disconnect();
  // Changes Mara's local rows only. The sync is off, so the server's rows can't put Jonas back
  // during the test.
  await mara.powerSync.execute('UPDATE conversation_participants SET user_id = ? WHERE conversation_id = ? AND user_id = ?', [
    amina.userId,
    chat,
    jonas.userId,
  ]);
  const again = vi.spyOn(mara.device.encryption, 'encryptMessageForDevice');
  const answers = new Map<string, (payload: object) => Promise<void>>();
  mara.listener.followPerson({ on: (event: string, answer: never) => answers.set(event, answer) } as never);
  const request = { conversationId: chat, requesterUserId: amina.userId, requesterDeviceId: amina.deviceId };
  await answers.get('request_message_redelivery')?.({ ...request, messageId: find('old secret')?.id });
  expect(again.mock.calls.filter(([, userId]) => userId === amina.userId)).toEqual([]);
  await expect(mara.say(chat, 'for Jonas alone')).rejects.toThrow('Failed to send message');
  // Counted from `before`, as the spy may hold earlier calls: nothing was encrypted for anybody,
  // Jonas included.
  expect(encrypted.mock.calls.slice(before)).toEqual([]);
  expect(find('for Jonas alone')).toMatchObject({ status: 'failed' });
  const shared = vi.spyOn(mara.device.groups.distribution, 'distributeSenderKey');
  // As a group, the chat would hand out a sender key instead, so this way is checked as well.
  await mara.powerSync.execute("UPDATE conversations SET type = 'group' WHERE id = ?", [chat]);
  await expect(mara.say(chat, 'still for him alone')).rejects.toThrow('Failed to send message');
  expect(shared).not.toHaveBeenCalled();
  await amina.close();
}, 60_000);
