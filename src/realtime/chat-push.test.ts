/*
 * Runs encrypted chat pushes through handleEncryptedChatPush and checks the answered code, the
 * stored rows and the notifications shown. Mara writes over a started server; write builds a push
 * from the same ciphertext, and socketBrings lets the message reach Jonas over his connection, so
 * a test can put both ways in the order it needs. Server, devices and conversation live through
 * all the tests, which is why every test writes a content of its own. Notifications and app state
 * start afresh each time.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { readSession, removeUserSession, storeUserSession } from '@/api/session';
import { createChatStore } from '@/chat/chat-store';
import { appState } from '@/platform/app-state.node';
import { chatNotifications } from '@/platform/chat-notifications.node';
import { settings } from '@/platform/settings';
import { type RunningServer, startServer } from '../../server/start';
import { request } from '../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../test/chatting-device';
import { handleEncryptedChatPush } from './chat-push';
import { DeviceListener } from './device-listener';
import { OwnDevice } from './own-device';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let chat: string;

const isConnected = ({ connection }: ChattingDevice, wanted = true) =>
  vi.waitFor(() => expect(connection.getState().isConnected).toBe(wanted), 5000);

beforeEach(() => {
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  chatNotifications.shown.length = 0;
  // The background is the starting point, because an active app answers with processed_silently
  // instead of announcing.
  appState.becomes('background');
});
beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  chat = (
    await request(server, 'POST', '/api/conversations', { type: 'direct', participants: [jonas.userId] }, mara.store.getState().userToken)
  ).body.id;
  // Only Mara stays connected. Jonas comes online inside socketBrings, so a push can reach him
  // before the socket has brought anything.
  mara.goOnline();
  await isConnected(mara);
  mara.openConversation(chat);
}, 30_000);
afterAll(async () => {
  for (const device of [mara, jonas]) await device.close();
  await server.close();
});

/** Mara writes; gives the push that the server makes of it. */
async function write(content: string): Promise<Record<string, string>> {
  const { id, payload } = await mara.write(chat, jonas.userId, content);
  // latin1 writes one byte per character: "é" becomes E9, where UTF-8 would write C3 A9 and so
  // spoil the ciphertext.
  const recipients = payload.message.recipients.map(({ userId, deviceId, ciphertext, messageType }) => ({
    user_id: userId,
    device_id: deviceId,
    ciphertext: Buffer.from(ciphertext, 'latin1').toString('base64'),
    ciphertext_encoding: 'BASE64',
    message_type: messageType,
  }));
  return {
    type: 'chat_message',
    is_encrypted: 'true',
    encryption_version: '1',
    user_id: jonas.userId,
    message_id: id,
    conversation_id: chat,
    sender_id: mara.userId,
    sender_device_id: mara.deviceId,
    sender_name: 'What the server says',
    message_timestamp: String(Date.now()),
    recipients_json: JSON.stringify(recipients),
  };
}

/** The phone wakes without the app, or the app is there. */
const woken = () => new DeviceListener(new OwnDevice(jonas.device.instance, jonas.userId, jonas.deviceId, createChatStore(), () => null));
/**
 * Unless a listener is passed, each push gets a new one with an empty chat store. What two pushes
 * have in common is then Jonas's database instance, as after a restart of the app.
 */
const push = (data: Record<string, string>, listener = woken()) => jonas.on(() => handleEncryptedChatPush(data, () => listener));
const stored = async (content: string) =>
  (await jonas.device.messages.getMessagesByConversation(chat, 100)).filter((message) => message.content === content).length;

async function socketBrings(content: string) {
  jonas.goOnline();
  await isConnected(jonas);
  const close = jonas.openConversation(chat);
  await vi.waitFor(async () => expect(await stored(content)).toBe(1), 5000);
  close();
  jonas.goOffline();
  await isConnected(jonas, false);
}

// The name of each case is also the content of its message, so rows left by earlier cases don't
// count. Promise.all keeps two pushes under way together, each with its own listener, and still
// only one may store and announce.
test.each<[string, (data: Record<string, string>, content: string) => Promise<unknown>]>([
  ['push, then app and socket', async (data, content) => push(data).then(() => socketBrings(content))],
  ['the push twice at once', async (data) => Promise.all([push(data), push(data)])],
  [
    'push, app, and the push again',
    async (data, content) =>
      push(data)
        .then(() => socketBrings(content))
        .then(() => push(data)),
  ],
  ['push beside the running app', async (data) => push(data, jonas.listener)],
])('%s: one message, one notification', async (order, run) => {
  await run(await write(order), order);
  expect(await stored(order)).toBe(1);
  expect(chatNotifications.shown.map(({ body }) => body)).toEqual([order]);
});

test('an open app announces nothing, and a push that comes late adds nothing', async () => {
  appState.becomes('active');
  const data = await write('seen');
  await socketBrings('seen');
  expect(await push(data, jonas.listener)).toMatchObject({ code: 'processed_silently' });
  appState.becomes('background');
  // The app is in the background again, so its state no longer explains the silence: the message
  // that the socket has stored does.
  expect(await push(data)).toMatchObject({ code: 'duplicate_message' });
  expect(chatNotifications.shown).toEqual([]);
});

test('what cannot be opened names nobody; what is for somebody else, or for nobody, is left alone', async () => {
  const data = await write('hidden');
  // Five characters are replaced by five, so each ciphertext keeps its length and stays valid
  // Base64 while its beginning changes. The new message_id keeps it apart from Mara's real
  // message.
  const broken = {
    ...data,
    message_id: 'another',
    recipients_json: data.recipients_json?.replace(/"ciphertext":"...../g, '"ciphertext":"AAAAA') ?? '',
  };
  expect(await push(broken)).toMatchObject({ code: 'decrypt_failed' });
  // The push does carry a sender_name and a sender_id, but neither is shown when the text could
  // not be opened.
  expect(chatNotifications.shown).toMatchObject([{ body: 'New message', senderName: 'Mivra', senderId: '' }]);

  expect(await push({ ...data, user_id: 'somebody-else' })).toMatchObject({ code: 'session_unavailable' });
  const session = await jonas.on(readSession);
  // The session is taken away for one push only and stored again, so that the cases after this
  // test find Jonas signed in.
  await jonas.on(removeUserSession);
  expect(await push(data)).toMatchObject({ code: 'session_unavailable' });
  if (session) await jonas.on(() => storeUserSession(session));
  expect(await stored('hidden')).toBe(0);
  expect(chatNotifications.shown).toHaveLength(1);
});

// The cases show the order of the checks: first the type, then the encryption, then the ids, then
// the recipients. "1" counts as encrypted and "yes" doesn't, while an encryption_version is enough
// without is_encrypted. A message_id that was found comes back as messageId, also with a refusal.
test.each([
  [{ type: 'voip_call' }, { code: 'ignored_non_chat' }],
  [{ type: 'chat_message', is_encrypted: 'yes' }, { code: 'ignored_not_encrypted' }],
  [
    { type: 'chat_message', is_encrypted: '1' },
    { code: 'invalid_payload', detail: 'missing_message_id' },
  ],
  [
    {
      type: 'chat_message',
      encryption_version: '1',
      message_id: 'm',
      conversation_id: 'c',
      sender_id: 's',
      sender_device_id: 'd',
      recipients: '[{}]',
    },
    { code: 'invalid_payload', messageId: 'm', detail: 'missing_or_invalid_recipients_json_v1' },
  ],
  [
    { type: 'chat_message', encryption_version: '3', message_id: 'm', conversation_id: 'c', sender_id: 's' },
    { code: 'invalid_payload', messageId: 'm' },
  ],
])('%j is answered with %j', async (data, result) => {
  expect(await push(data as Record<string, string>)).toEqual(result);
});
