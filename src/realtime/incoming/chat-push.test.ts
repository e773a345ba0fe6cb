import { Channel } from 'phoenix';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { readSession, removeUserSession, storeUserSession } from '@/api/session/session';
import { createChatStore } from '@/chat/store/chat-store';
import { OwnDevice } from '@/device/own-device';
import { appState } from '@/platform/app/app-state.node';
import { settings } from '@/platform/basics/settings';
import { chatNotifications } from '@/platform/system/chat-notifications.node';
import { type RunningServer, startServer } from '../../../server/start';
import { request } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';
import { DeviceListener } from '../device-listener';
import { handleEncryptedChatPush } from './chat-push';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let chat: string;
let group: string;

const isConnected = ({ connection }: ChattingDevice, wanted = true) =>
  vi.waitFor(() => expect(connection.getState().isConnected).toBe(wanted), 5000);

beforeEach(() => {
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  chatNotifications.shown.length = 0;
  appState.becomes('background');
});
beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  chat = await converse({ type: 'direct' });
  group = await converse({ type: 'group', name: 'Choir' });
  mara.goOnline();
  await isConnected(mara);
  mara.openConversation(chat);
  // From now on Jonas has the key that Mara writes with.
  await writeToGroup('welcome');
  await socketBrings('welcome', group);
});
afterAll(async () => {
  for (const device of [mara, jonas]) await device.close();
  await server.close();
});

/** Mara begins a conversation with Jonas. */
async function converse(kind: object): Promise<string> {
  const { userToken } = mara.store.getState();
  const { id } = (await request(server, 'POST', '/api/conversations', { ...kind, participants: [jonas.userId] }, userToken)).body;
  await vi.waitFor(async () => expect(await mara.device.conversations.getConversation(id)).toBeTruthy(), 5000);
  return id;
}

/** What every push says, whatever kind of conversation it is from. */
const envelope = (messageId: string, conversationId: string) => ({
  type: 'chat_message',
  is_encrypted: 'true',
  user_id: jonas.userId,
  message_id: messageId,
  conversation_id: conversationId,
  sender_id: mara.userId,
  sender_device_id: mara.deviceId,
  sender_name: 'What the server says',
  message_timestamp: String(Date.now()),
});

/** Mara writes; gives the push that the server makes of it. */
async function write(content: string, more?: object): Promise<Record<string, string>> {
  const { id, payload } = await mara.write(chat, jonas.userId, content, more);
  const recipients = payload.message.recipients.map(({ userId, deviceId, ciphertext, messageType }) => ({
    user_id: userId,
    device_id: deviceId,
    ciphertext: Buffer.from(ciphertext, 'latin1').toString('base64'),
    ciphertext_encoding: 'BASE64',
    message_type: messageType,
  }));
  return { ...envelope(id, chat), encryption_version: '1', recipients_json: JSON.stringify(recipients) };
}

async function writeToGroup(content: string, conversationId = group): Promise<Record<string, string>> {
  const pushed = vi.spyOn(Channel.prototype, 'push');
  await mara.say(conversationId, content);
  const [, payload] = pushed.mock.calls.findLast(([event]) => event === 'new:local_message') ?? [];
  pushed.mockRestore();
  const { id, group_ciphertext } = (payload as { message: { id: string; group_ciphertext: object } }).message;
  const sealed = { encryption_version: '2', group_ciphertext_json: JSON.stringify(group_ciphertext) };
  return { ...envelope(id, conversationId), ...sealed, is_group_chat: 'true', conversation_name: 'What the server says' };
}

/** The phone wakes without the app, or the app is there. */
const woken = () => new DeviceListener(new OwnDevice(jonas.device.instance, jonas.userId, jonas.deviceId, createChatStore(), () => null));
const push = (data: Record<string, string>, listener = woken()) => jonas.on(() => handleEncryptedChatPush(data, () => listener));
const stored = async (content: string, conversationId = chat) =>
  (await jonas.device.messages.getMessagesByConversation(conversationId, 100)).filter((message) => message.content === content).length;

async function socketBrings(content: string, conversationId = chat) {
  jonas.goOnline();
  await isConnected(jonas);
  const close = jonas.openConversation(conversationId);
  await vi.waitFor(async () => expect(await stored(content, conversationId)).toBe(1), 5000);
  close();
  jonas.goOffline();
  await isConnected(jonas, false);
}

type Order = (data: Record<string, string>, content: string) => Promise<unknown>;
const orders: Record<string, Order> = {
  'push, then app and socket': async (data, content) => {
    await push(data);
    await socketBrings(content, data.conversation_id);
  },
  'app and socket, then push': async (data, content) => {
    await socketBrings(content, data.conversation_id);
    await push(data);
  },
  'the push twice at once': async (data) => Promise.all([push(data), push(data)]),
  'push, app, and the push again': async (data, content) => {
    await push(data);
    await socketBrings(content, data.conversation_id);
    await push(data);
  },
  'push beside the running app': async (data) => push(data, jonas.listener),
};

const writings = { 'to Jonas alone': write, 'to a group': writeToGroup };
test.each(Object.keys(orders).flatMap((order) => Object.entries(writings).map(([where, by]) => [order, where, by] as const)))(
  '%s: one message %s, one notification',
  async (order, _where, by) => {
    const data = await by(order);
    await orders[order]?.(data, order);
    expect(await stored(order, data.conversation_id)).toBe(1);
    expect(chatNotifications.shown.map(({ body, senderName }) => [body, senderName])).toEqual([[order, 'Mara']]);
  },
);

test.each([
  ['its sender’s device is named', {}, /^sender_key_not_available:key_id=\d+$/],
  ['it isn’t', { sender_device_id: '' }, /^no_sender_key_records:key_id=\d+$/],
])(
  'a group message that comes before its key is announced without its words, and read once the key is here; %s',
  async (text, change, detail) => {
    const conversationId = await converse({ type: 'group', name: 'Allotment' });
    const data = await writeToGroup(text, conversationId);
    expect(await push({ ...data, ...change })).toMatchObject({ code: 'pending_group_message', detail: expect.stringMatching(detail) });
    await socketBrings(text, conversationId);
    await push(data);
    expect(await stored(text, conversationId)).toBe(1);
    expect(chatNotifications.shown).toMatchObject([{ body: 'New message', senderName: 'Mivra', senderId: '' }]);
  },
);

test('a mention is announced as people read it, and what only a later version knows by what to do', async () => {
  await push(await write('Hello @[Jonas](u-1)'));
  await push(await write('Sunday?', { type: 'poll' }));
  expect(chatNotifications.shown.map(({ body }) => body)).toEqual(['Hello @Jonas', 'Update Mivra to see this message']);
});

test('a message that was too large for its push is announced without its words, once', async () => {
  const { recipients_json: _, ...data } = await write('four photos');
  const result = { code: 'invalid_payload', detail: 'missing_or_invalid_recipients_json_v1' };
  expect(await push(data)).toMatchObject(result);
  expect(chatNotifications.shown).toMatchObject([{ body: 'New message', senderName: 'Mivra', senderId: '' }]);
  await socketBrings('four photos');
  expect(await push(data)).toMatchObject({ code: 'duplicate_message' });
});

test('two messages of one second keep their order when the second one comes as a push', async () => {
  await vi.waitFor(() => expect(Date.now() % 1000).toBeLessThan(500), { interval: 10 });
  await write('by socket');
  const later = await write('by push');
  await push({ ...later, message_timestamp: String(Math.floor(Number(later.message_timestamp) / 1000)) });
  await socketBrings('by socket');
  const texts = (await jonas.device.messages.getMessagesByConversation(chat, 2)).map(({ content }) => content);
  expect(texts).toEqual(['by push', 'by socket']);
});

test('an open app announces nothing, and a push that comes late adds nothing', async () => {
  appState.becomes('active');
  const data = await write('seen');
  await socketBrings('seen');
  expect(await push(data, jonas.listener)).toMatchObject({ code: 'processed_silently' });
  appState.becomes('background');
  expect(await push(data)).toMatchObject({ code: 'duplicate_message' });
  expect(chatNotifications.shown).toEqual([]);
});

test('what cannot be opened names nobody; what is for somebody else, or for nobody, is left alone', async () => {
  const data = await write('hidden');
  const broken = {
    ...data,
    message_id: 'another',
    recipients_json: data.recipients_json?.replace(/"ciphertext":"...../g, '"ciphertext":"AAAAA') ?? '',
  };
  expect(await push(broken)).toMatchObject({ code: 'decrypt_failed' });
  expect(chatNotifications.shown).toMatchObject([{ body: 'New message', senderName: 'Mivra', senderId: '' }]);

  expect(await push({ ...data, user_id: 'somebody-else' })).toMatchObject({ code: 'session_unavailable' });
  // Not every push says for whom it is.
  const recipients_json = data.recipients_json?.replaceAll(jonas.userId, 'somebody-else') ?? '';
  expect(await push({ ...data, user_id: '', recipients_json })).toMatchObject({ code: 'session_unavailable' });
  const session = await jonas.on(readSession);
  await jonas.on(removeUserSession);
  expect(await push(data)).toMatchObject({ code: 'session_unavailable' });
  if (session) await jonas.on(() => storeUserSession(session));
  expect(await stored('hidden')).toBe(0);
  expect(chatNotifications.shown).toHaveLength(1);
});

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
