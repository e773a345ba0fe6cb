/*
 * Drives whole chat devices against a server started in the same process, and checks what becomes
 * of a message between the writer's screen, their store, the wire and the readers' stores. Three
 * devices of two people share one conversation over the whole run, so the tests build on each
 * other in order, and a device that is left offline or a message that is left unsent shows up in a
 * later test. Most tests write through `say`, disturb the way in between, and end in `arrived`,
 * which compares the stores of the three devices. Spies on shared prototypes and modules bring
 * about the disturbances and count what is really pushed.
 */
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { apiClient, RequestError } from '@/api/requests/api-client';
import { triggerTokenRefresh } from '@/api/session/token-refresh';
import { settleKeys } from '@/backup/keys/device-keys';
import { KeyBackupService } from '@/backup/keys/key-backup-service';
import type { ChatMessage } from '@/chat/chat-message';
import { messageRows } from '@/data/messages/message-rows';
import { StoredMessages } from '@/data/messages/stored-messages';
import { Topic } from '@/line/topic-registry';
import { clock, wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { newId } from '@/platform/basics/ids';
import { settings } from '@/platform/basics/settings';
import { alerts } from '@/platform/system/alerts';
import { type RunningServer, startServer } from '../../../server/start';
import { request, soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice, restart } from '../../../test/chatting-device';
import { encryptionCapableRecipients } from './payloads';

/**
 * `mara` is assigned again by the tests that restart her app. The helpers below read these
 * variables at the time of the call, so they go on with the new device; a reference taken before a
 * restart belongs to the ended one.
 */
let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let tablet: ChattingDevice;
let chat: string;

// Several tests leave their spies in place, on the clock, the api client or the store, and rely on
// this to remove them. Restoring also brings the console back, so it has to be silenced again
// after it and not just once.
beforeEach(() => {
  vi.restoreAllMocks();
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
// The order matters: the address of the server is set before a device is made, and the
// conversation is opened once its row has reached mara's phone through sync.
beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  tablet = await chattingDevice(server, 'jonas@mivra.example', 'jonas-tablet');
  for (const device of all()) device.goOnline();
  chat = await conversationWith(jonas.userId);
  await Promise.all(all().map(isOnline));
  await hasRow(chat);
  for (const device of all()) device.openConversation(chat);
});
afterAll(async () => {
  for (const device of all()) await device.close();
  await server.close();
});

/**
 * A function and not a constant, because the devices don't exist yet when the module is loaded and
 * `mara` changes with a restart.
 */
const all = () => [mara, jonas, tablet];
const isOnline = (device: ChattingDevice) => soon(() => expect(device.connection.getState().isConnected).toBe(true));
const hasRow = (id: string) => soon(async () => expect(await mara.device.conversations.getConversation(id)).toBeDefined());
/**
 * Matches the beginning of the email address. The cast hides the `undefined` of a name that nobody
 * has, so a wrong name fails where the result is used.
 */
const person = (name: string) => server.people.find(({ email }) => email.startsWith(name)) as RunningServer['people'][number];
const conversationWith = async (userId: string) =>
  (await request(server, 'POST', '/api/conversations', { type: 'direct', participants: [userId] }, mara.store.getState().userToken)).body
    .id as string;

/**
 * Newest first, like the list on the screen. The limit has to stay above the number of messages in
 * the shared chat, or `arrived` would look for duplicates in a part of them.
 */
const stored = ({ device }: ChattingDevice) => device.messages.getMessagesByConversation(chat, 1000);
const shown = ({ store }: ChattingDevice) => store.getState().messages[chat] ?? [];
const find = (device: ChattingDevice, content: string) => shown(device).find((message) => message.content === content);

/** Everybody has the texts once, as the latest and in this order, and their writer's are marked as sent. */
const arrived = (...texts: string[]) =>
  soon(async () => {
    for (const device of all()) {
      const messages = (await stored(device)).reverse();
      // The chat grows from test to test, so the comparison is with its end: with 30 messages
      // stored and two texts given, it looks at those with index 28 and 29.
      expect(messages.slice(-texts.length).map(({ content }) => content)).toEqual(texts);
      // Covers the whole history: 30 rows in which one id occurs twice make a set of 29.
      expect(new Set(messages.map(({ id }) => id)).size).toBe(messages.length);
      // The mark is checked on the device that wrote the message: the tablet skips what was
      // written on the other device of the same person. As old messages count too, a test that
      // leaves one of its own unsent in this chat makes later calls fail.
      const own = messages.filter(({ senderDeviceId }) => senderDeviceId === device.deviceId);
      expect(own.filter(({ status }) => status !== 'sent')).toEqual([]);
    }
  });
/**
 * The spy sits on the prototype and calls through, so it sees the topics of all devices in this
 * process while the messages still leave. The returned function reads the calls when it is called,
 * so one `pushes()` at the start can be asked again and again.
 */
const pushes = () => {
  const push = vi.spyOn(Topic.prototype, 'push');
  return () => push.mock.calls.filter(([event]) => event === 'new:local_message');
};

test('a text is on the screen at once, stored before it leaves, and only its readers can read it', async () => {
  const isStoredFirst = vi.spyOn(mara.device.encryption, 'encryptMessage');
  const pushed = pushes();
  const sending = mara.say(chat, ' Hello  ');
  // Nothing is awaited since `say`, so the message has to be on the screen before sending waits
  // for anything. It is already trimmed there.
  expect(shown(mara)[0]).toMatchObject({ content: 'Hello', status: 'sending', senderId: mara.userId });
  // Encryption marks the moment at which the message is about to leave. Its row must exist by
  // then, still as `sending`.
  await soon(() => expect(isStoredFirst).toHaveBeenCalled());
  expect((await stored(mara))[0]).toMatchObject({ content: 'Hello', status: 'sending' });
  await sending;
  expect(shown(mara)[0]).toMatchObject({ content: 'Hello', status: 'sent' });
  expect(JSON.stringify(pushed())).not.toContain('Hello');
  await jonas.say(chat, 'Hello yourself');
  await arrived('Hello', 'Hello yourself');
  await soon(async () => expect(await mara.device.conversations.getConversation(chat)).toMatchObject({ isEncrypted: true }));
});

test('what is written just before its conversation is opened is shown there, though the rows were read without it', async () => {
  const people = { type: 'group', name: 'Elsewhere', participants: [jonas.userId] };
  const { id: closed } = (await request(server, 'POST', '/api/conversations', people, mara.store.getState().userToken)).body;
  await hasRow(closed);
  // Offline, the message can't be sent and synced back, so what shows up on the screen comes from
  // the writing itself. The conversation is opened while `say` is still under way, which is the
  // race in question.
  mara.goOffline();
  const sending = mara.say(closed, 'from elsewhere');
  const close = mara.openConversation(closed);
  await soon(() => expect(mara.store.getState().messages[closed]?.map(({ content }) => content)).toEqual(['from elsewhere']));
  mara.goOnline();
  await sending;
  await isOnline(mara);
  await soon(async () => expect(await mara.service.countUnsent()).toBe(0));
  close();
});

test('texts leave in the order of writing, each once, whoever asks for it and however often', async () => {
  const pushed = pushes();
  const texts = ['one', 'two', 'three', 'four', 'five'];
  const sending = texts.map((text) => mara.say(chat, text));
  // Two general requests to send, one of them for this chat, run against the five sendings that
  // are still under way. Retrying the first text by hand adds a third way, provided it hasn't left
  // yet.
  await mara.on(() => Promise.all([mara.service.retryPendingMessages(), mara.service.retryPendingMessages(chat)]));
  const [first] = shown(mara).filter(({ content }) => content === 'one');
  if (first?.status === 'sending') await mara.on(() => mara.service.retryMessage(first));
  await Promise.all(sending);
  await arrived(...texts);
  // The ids would hide a text that left twice if the readers merged both into one row. Five texts
  // have to make exactly five pushes.
  expect(pushed()).toHaveLength(5);
});

test('two devices of one person and their friend write at once, and all see the same', async () => {
  const written = all().flatMap((device) => [1, 2, 3, 4].map((n) => device.say(chat, `${device.deviceId} ${n}`)));
  await Promise.all(written);
  // Three devices with four texts each make the 12 newest rows.
  const last = async (device: ChattingDevice) => (await stored(device)).slice(0, 12).map(({ content }) => content);
  // How the three writers interleave is open, so mara's order serves as the measure for the
  // others. What is fixed is the order within one writer: her rows, newest first, read 4, 3, 2, 1
  // and are reversed before the comparison.
  await soon(async () => {
    const texts = await last(mara);
    expect(new Set(texts).size).toBe(12);
    for (const device of all()) expect(await last(device)).toEqual(texts);
    for (const { deviceId } of all())
      expect(texts.filter((text) => text?.startsWith(deviceId)).reverse()).toEqual([1, 2, 3, 4].map((n) => `${deviceId} ${n}`));
  });
});

/**
 * Some of these return a promise and some return nothing; the test awaits the result in either
 * case.
 */
const accidents: [name: string, happens: () => unknown][] = [
  ['the answer is lost', () => server.controls.loseReplies()],
  [
    'the connection drops before the answer',
    () => {
      server.controls.loseReplies();
      // The delay lets the message reach the server first, so that it is the answer that gets lost
      // with the connection. The timer isn't awaited, so the test goes on writing before the
      // sockets drop.
      setTimeout(() => server.controls.dropSockets(mara.userId), 150);
    },
  ],
  ['the connection drops', () => server.controls.dropSockets(mara.userId)],
  ['the server restarts', () => server.controls.restart()],
  ['the token is renewed', () => mara.on(() => triggerTokenRefresh(true))],
];
test.each(accidents)('when %s, everything arrives once and in order', async (name, happens) => {
  // The name of the accident makes the texts different in each case, since the cases write to the
  // same chat.
  const texts = ['before', 'meanwhile', 'after'].map((text) => `${text}: ${name}`);
  const [before, meanwhile, after] = texts as [string, string, string];
  await mara.say(chat, before);
  // Deliberately not awaited yet: the next two texts are written while the accident happens.
  const accident = happens();
  const sending = [mara.say(chat, meanwhile), mara.say(chat, after)];
  await accident;
  await Promise.all(sending);
  await arrived(...texts);
  // The next case starts from a connected device, whatever this one did to the connection.
  await isOnline(mara);
});

test('what is written in a tunnel leaves at its end, all of it', async () => {
  mara.goOffline();
  const texts = Array.from({ length: 25 }, (_, n) => `tunnel ${n}`);
  // `say` comes back without a connection, so awaiting it means that the text was accepted, not
  // that it was sent.
  for (const text of texts) await mara.say(chat, text);
  expect(
    new Set(
      shown(mara)
        .slice(0, 25)
        .map(({ status }) => status),
    ),
  ).toEqual(new Set(['sending']));
  mara.goOnline();
  await arrived(...texts);
});

test('everybody has one order, whatever their clocks say and however long a message was under way', async () => {
  // The clock is one object for all devices in this process, so it is shifted just while this
  // device writes and put back before anybody else does. With 10 for the question and -10 for the
  // answer, the answer carries a time about 20 minutes before the question.
  const at = async (minutes: number, device: ChattingDevice, text: string) => {
    const now = vi.spyOn(clock, 'now').mockImplementation(() => Date.now() + minutes * 60_000);
    await device.say(chat, text);
    now.mockRestore();
    // Waiting until the connected readers show the text makes sure that the next one is written
    // after it has arrived. A writer who is offline can't be waited for, as the text stays on
    // their device.
    const readers = all().filter((reader) => reader.connection.getState().isConnected);
    if (readers.includes(device)) for (const reader of readers) await soon(() => expect(find(reader, text)).toBeDefined());
  };
  await at(10, mara, 'a question');
  await at(-10, jonas, 'an answer');
  await at(10, mara, 'thanks');
  jonas.goOffline();
  await at(0, jonas, 'from the tunnel');
  await at(0, jonas, 'still there');
  await at(0, mara, 'meanwhile');
  jonas.goOnline();
  // `meanwhile` was written last but got through before the two from the tunnel, so it stands
  // before them: arrival decides, not the time of writing.
  const order = ['a question', 'an answer', 'thanks', 'meanwhile', 'from the tunnel', 'still there'];
  await arrived(...order);
  // What is stored is on the screen a moment later.
  for (const device of all())
    await soon(() => {
      // The screen has the newest first, so its first six are turned round for the comparison.
      const texts = shown(device).map(({ content }) => content);
      expect(texts.slice(0, order.length).reverse()).toEqual(order);
    });
});

test('what waits leaves in the order of writing, also when the clock is set back and the app restarts meanwhile', async () => {
  mara.goOffline();
  // The real function is taken out before the spy replaces it; calling `clock.now` inside the mock
  // would call the mock itself.
  const { now } = clock;
  await mara.say(chat, 'before');
  // From here on the clock is an hour behind, also after the restart. Sorted by time, `aftr` and
  // `at last` would come before `before`.
  vi.spyOn(clock, 'now').mockImplementation(() => now() - 3_600_000);
  await mara.say(chat, 'aftr');
  const typo = find(mara, 'aftr') as ChatMessage;
  // The edit meets a message that still waits, so the corrected text is the one that has to leave.
  await mara.on(() => mara.service.editMessage(typo.id, 'after'));
  mara = await restart(mara);
  mara.openConversation(chat);
  await mara.say(chat, 'at last');
  mara.goOnline();
  await arrived('before', 'after', 'at last');
});

test('an app that ends between storing and sending sends after its next start, and only what it wrote itself', async () => {
  // A promise that never settles holds the sending after the row is stored and before anything is
  // pushed, as if the app had ended there.
  const isStored = vi.spyOn(mara.device.encryption, 'encryptMessage').mockReturnValue(new Promise(() => {}));
  void mara.say(chat, 'left behind');
  await soon(() => expect(isStored).toHaveBeenCalled());
  // One of these rows comes from the same person on another device, the other has this device's id
  // but another sender. Person and device must both match before the app sends a waiting row. The
  // old date keeps them away from the newest end, where the test looks for its own text.
  const foreign = { conversationId: chat, status: 'sending' as const, createdAt: '2020-01-01T00:00:00.000Z', updatedAt: clock.iso() };
  const others = [
    { ...foreign, id: newId(), senderId: mara.userId, senderDeviceId: 'mara-old-phone' },
    { ...foreign, id: newId(), senderId: jonas.userId, senderDeviceId: mara.deviceId },
  ];
  await mara.stored.createBulkMessages(others.map(messageRows.complete));
  mara = await restart(mara);
  const pushed = pushes();
  mara.goOnline();
  mara.openConversation(chat);
  await soon(async () => expect((await stored(jonas))[0]).toMatchObject({ content: 'left behind' }));
  // Sending the two foreign rows as well would make three pushes.
  expect(pushed()).toHaveLength(1);
  // They have to go before `arrived`: one of them bears this device's id and is still `sending`,
  // so it would count as an unsent message of its own.
  await mara.device.messages.hardDeleteMessages(others.map(({ id }) => id));
  await arrived('left behind');
});

test('an app that ends before a text is stored has it after its next start, for whatever is done with it', async () => {
  // This time the write itself never finishes, so the text exists on the screen and not as a row
  // when the app restarts.
  vi.spyOn(mara.device.messages, 'inTransaction').mockReturnValue(new Promise(() => {}));
  void mara.say(chat, 'seen, not stored');
  const { id = '' } = find(mara, 'seen, not stored') ?? {};
  const { inTransaction } = StoredMessages.prototype;
  // A plain function and not an arrow, because `this` has to be the instance that was called,
  // which is handed on to the original. The 300 ms keep the restarted app's writes open for a
  // while, so that pinning can meet a message whose row isn't there yet.
  vi.spyOn(StoredMessages.prototype, 'inTransaction').mockImplementation(async function (this: StoredMessages, write) {
    await wait(300);
    return inTransaction.call(this, write);
  });
  // The second start shows that a text which was brought back once isn't brought back again: there
  // must still be one row.
  for (const again of [1, 2]) {
    mara = await restart(mara);
    // It is on the screen from the start, and can be changed there.
    expect(await mara.on(() => (again === 1 ? mara.service.pinMessage(id) : mara.service.unpinMessage(id)))).toBe('done');
    mara.goOnline();
    mara.openConversation(chat);
    await arrived('seen, not stored');
    expect(
      (await stored(mara)).filter(({ content }) => content === 'seen, not stored'),
      `start ${again}`,
    ).toHaveLength(1);
  }
});

test('on a full device texts stay on the screen, over a restart too, and leave in order once there is room', async () => {
  // Set on the prototype, so that the device made by the restart finds no room either.
  const full = () => vi.spyOn(StoredMessages.prototype, 'inTransaction').mockRejectedValue(new Error('database or disk is full'));
  const told = vi.spyOn(alerts, 'show').mockImplementation(() => {});
  full();
  await mara.say(chat, 'no room');
  await mara.say(chat, 'still none');
  // Two texts fail to be stored, but the person is told once.
  expect(told).toHaveBeenCalledTimes(1);
  mara = await restart(mara);
  mara.goOnline();
  mara.openConversation(chat);
  const waiting = () => ['still none', 'no room'].map((text) => find(mara, text)?.status);
  await soon(() => expect(waiting()).toEqual(['sending', 'sending']));
  // Neither text has a row, so the count has to include what is kept elsewhere.
  await soon(async () => expect(await mara.service.countUnsent()).toBe(2));
  // Takes away the full disk. The next text then brings the two older ones along, and they leave
  // before it.
  vi.restoreAllMocks();
  await mara.say(chat, 'room again');
  await arrived('no room', 'still none', 'room again');
  expect(await mara.service.countUnsent()).toBe(0);
});

test('the first message waits for the row of its new conversation', async () => {
  // Without sync the row of the new conversation can't reach this device, while its connection for
  // sending stays as it was.
  await jonas.sync.disconnect();
  const { userToken } = jonas.store.getState();
  const participants = [person('amina').id];
  const { id } = (await request(server, 'POST', '/api/conversations', { type: 'direct', participants }, userToken)).body;
  jonas.openConversation(id);
  const pushed = pushes();
  await jonas.say(id, 'Nice to meet you');
  const [message] = jonas.store.getState().messages[id] ?? [];
  expect(message).toMatchObject({ content: 'Nice to meet you', status: 'sending' });
  expect(pushed()).toEqual([]);
  // Nobody asks for a retry here: the arrival of the row has to be enough to send the message.
  await jonas.on(() => jonas.sync.connectToLocal());
  await soon(() => expect(jonas.store.getState().messages[id]?.[0]?.status).toBe('sent'));
});

test('what is written before the keys are back on a new phone waits for them, and leaves in order', async () => {
  const phone = await chattingDevice(server, 'mara@mivra.example', 'mara-new-phone');
  await phone.on(() => new KeyBackupService(phone.db).clearAllKeys());
  phone.goOnline();
  await isOnline(phone);
  const group = { type: 'group', name: 'Moving', participants: [jonas.userId] };
  const { id: moving } = (await request(server, 'POST', '/api/conversations', group, mara.store.getState().userToken)).body;
  // Once the rows are there, the missing keys are what is left to hold the texts back.
  await soon(async () => expect(await phone.device.conversations.getConversation(moving)).toBeDefined());
  const ends = [phone, jonas].flatMap((device) => [chat, moving].map((id) => device.openConversation(id)));
  const failed = vi.fn();
  const stop = events.on('messageFailed', failed);
  const texts = ['first', 'second', 'third'];
  // Written alternately to an old and a new conversation, six messages in all, so the order has to
  // hold in both. Waiting for keys isn't an error for the caller, though `messageFailed` is
  // emitted.
  for (const text of texts) for (const id of [chat, moving]) expect(await phone.say(id, text)).toBe('waiting');
  expect(failed).toHaveBeenCalled();
  stop();

  await phone.on(() => settleKeys(phone.db, phone.deviceId, () => {}));
  for (const id of [chat, moving])
    await soon(async () => {
      const rows = await jonas.device.messages.getMessagesByConversation(id, 3);
      expect(rows.map(({ content }) => content).reverse()).toEqual(texts);
    });
  for (const end of ends) end();
  await phone.close();
  // The loop above also closed the shared chat on this device, and later tests expect it open.
  jonas.openConversation(chat);
});

test('only the clear word that somebody has no devices lets a text out unencrypted', async () => {
  const amina = person('amina');
  const id = await conversationWith(amina.id);
  mara.openConversation(id);
  const status = () => mara.store.getState().messages[id]?.[0]?.status;
  const pushed = pushes();
  const { get } = apiClient;
  // A request that fails says nothing about the devices, unlike an empty list. The text therefore
  // waits and isn't pushed, until the real answer comes after `mockRestore`.
  const asked = vi.spyOn(apiClient, 'get').mockImplementation((address, options) => {
    if (address.endsWith(`${amina.id}/devices`)) return Promise.reject(new RequestError('Network Error'));
    return get(address, options);
  });
  const e2eeAttachment = { key: 'secret key', iv: 'iv', digest: 'digest' };
  const replyMedia = [{ id: 'photo', name: 'lake.jpg', type: 'image/jpeg', size: 1, url: '', metadata: { e2eeAttachment } }];
  const replyInfo = { replyToMessageId: newId(), replyPreview: '', replyMediaIndex: 0, replyMedia };
  await mara.on(() => mara.service.sendMessage({ conversationId: id, content: 'Are you there?', type: 'text', replyInfo }));
  expect(status()).toBe('sending');
  expect(pushed()).toEqual([]);

  asked.mockRestore();
  await mara.on(() => mara.service.retryPendingMessages());
  expect(status()).toBe('sent');
  expect(JSON.stringify(pushed())).toContain('Are you there?');
  // What was quoted is for those who have its keys.
  expect(JSON.stringify(pushed())).toContain('lake.jpg');
  expect(JSON.stringify(pushed())).not.toContain('secret key');

  // The server knows the conversation as encrypted: from now on there is no way back, also while nobody could read it.
  vi.spyOn(Topic.prototype, 'push').mockResolvedValueOnce({ status: 'error', response: { code: 'ENCRYPTION_REQUIRED' } });
  await expect(mara.say(id, 'Only for you')).rejects.toThrow();
  const retry = () => mara.on(() => mara.service.retryMessage(mara.store.getState().messages[id]?.[0] as ChatMessage));
  await soon(async () => expect((await mara.device.conversations.getConversation(id))?.isEncrypted).toBe(true));
  // The other side still has no devices, so there is nobody to encrypt for. Having been told that
  // the conversation is encrypted, the app lets the message fail instead of sending it as it sent
  // the first one.
  await retry();
  expect(status()).toBe('failed');

  const phone = await chattingDevice(server, amina.email, 'amina-phone');
  phone.goOnline();
  await isOnline(phone);
  phone.openConversation(id);
  await retry();
  expect(status()).toBe('sent');
  await soon(async () => {
    const texts = (await phone.device.messages.getMessagesByConversation(id)).map(({ content }) => content);
    expect(texts).toEqual(['Only for you', 'Are you there?']);
  });
  // Three pushes: the first text in the clear, the second in the clear as well, which was refused,
  // and the second again, encrypted and without `messageWithMedia`. The retry that failed in
  // between pushed nothing, or there would be four.
  expect(pushed().map(([, payload]) => 'messageWithMedia' in (payload ?? {}))).toEqual([true, true, false]);
  await phone.close();
});

test('no word of the server takes the encryption away from two who have it', async () => {
  await mara.say(chat, 'hello again');
  await arrived('hello again');
  // Forgets which recipients are known to have keys, so that this memory alone can't make the test
  // pass. The row and the list of devices are then made to deny the encryption too.
  encryptionCapableRecipients.clear();
  const { conversations } = mara.device;
  const known = await conversations.getConversation(chat);
  vi.spyOn(conversations, 'getConversation').mockResolvedValue({ ...known, isEncrypted: false } as typeof known);
  const { get } = apiClient;
  vi.spyOn(apiClient, 'get').mockImplementation((address, options) => {
    if (address.endsWith(`${jonas.userId}/devices`)) return Promise.resolve({ data: { devices: [] } } as never);
    return get(address, options);
  });
  const pushed = pushes();
  await mara.say(chat, 'for jonas alone');
  expect(JSON.stringify(pushed())).not.toContain('for jonas alone');
  await arrived('for jonas alone');
});

/** A guest who has keys, and a chat with them that both of Jonas' devices know. */
async function chatWithGuest() {
  const guest = await chattingDevice(server, undefined, `guest-${newId()}`);
  await guest.close();
  const participants = [guest.userId];
  const { body } = await request(server, 'POST', '/api/conversations', { type: 'direct', participants }, jonas.store.getState().userToken);
  // Both devices need the row with its two participants before a test cuts one of them off from
  // sync.
  for (const { device } of [jonas, tablet])
    await soon(async () => expect((await device.conversations.getConversation(body.id))?.participants).toHaveLength(2));
  return { id: body.id as string, guestId: guest.userId };
}

/** From now on the server names no device of somebody, and calls the chat with them unencrypted. */
async function denyKeys({ on, sync, powerSync }: ChattingDevice, id: string, userId: string) {
  // Sync has to stop first, or the server's row could overwrite the change made below. The device
  // is shared with later tests, so it is connected again even when the test fails.
  await sync.disconnect();
  onTestFinished(async () => void (await on(() => sync.connectToLocal())));
  // Writes to the table beneath PowerSync's view, so the change stays local and isn't queued for
  // upload.
  await powerSync.execute("UPDATE ps_data__conversations SET data = json_set(data, '$.is_encrypted', 0) WHERE id = ?", [id]);
  const { get } = apiClient;
  vi.spyOn(apiClient, 'get').mockImplementation((address, options) =>
    address.endsWith(`${userId}/devices`) ? Promise.resolve({ data: { devices: [] } } as never) : get(address, options),
  );
}

// The writers are functions because this table is built when the module is loaded, before
// `beforeAll` has made the devices.
test.each<[when: string, writer: () => ChattingDevice, happens: (id: string) => Promise<unknown>]>([
  [
    'another device of the person has encrypted for the friend',
    () => tablet,
    async (id) => {
      await jonas.say(id, 'hello');
      await soon(async () => expect(await tablet.device.messages.getMessagesByConversation(id)).toHaveLength(1));
      await tablet.listener.incoming.after(id, async () => {});
      // The devices of this process share one set, so what the other device's sending left in it
      // would answer for the tablet. Emptied, the tablet has to know from the message it received.
      encryptionCapableRecipients.clear();
    },
  ],
  [
    'the person was told that it is encrypted',
    () => jonas,
    async (id) => expect(await jonas.on(() => jonas.service.leavesInClear(id))).toBe(false),
  ],
])('once %s, no text leaves in the clear, though the server denies their keys', async (_, writer, happens) => {
  const { id, guestId } = await chatWithGuest();
  await happens(id);
  const device = writer();
  await denyKeys(device, id, guestId);
  const pushed = pushes();
  // Whether `say` rejects doesn't matter here. The next check makes sure that the text was really
  // written, since a text that was never accepted would also be missing from the pushes.
  await device.say(id, 'for you alone').catch(() => {});
  expect((await device.device.messages.getMessagesByConversation(id))[0]).toMatchObject({ content: 'for you alone' });
  expect(JSON.stringify(pushed())).not.toContain('for you alone');
});

test('a photo that was encrypted before the app ended never takes its keys along in the clear', async () => {
  const { id, guestId } = await chatWithGuest();
  // Unlike in the test above, nothing has told this device that the chat is encrypted. The keys in
  // the attachment are the one sign left.
  await denyKeys(jonas, id, guestId);
  const photo = { id: newId(), conversationId: id, senderId: jonas.userId, senderDeviceId: jonas.deviceId, type: 'media' as const };
  const row = await jonas.device.messages.createMessage({ ...photo, content: 'the lake', status: 'failed' });
  const e2eeAttachment = { key: 'secret key', iv: 'iv', digest: 'digest' };
  // The file counts as uploaded and already carries its keys, so the retry starts from a message
  // that is ready to leave.
  const file = { name: 'lake.jpg', type: 'image/jpeg', size: 1, url: '/lake', status: 'uploaded' as const, metadata: { e2eeAttachment } };
  const media = await jonas.stored.addMediaToMessage(row.id, id, [file]);
  const pushed = pushes();
  await jonas.on(() => jonas.service.retryMessage({ ...row, media } as ChatMessage));
  expect(JSON.stringify(pushed())).not.toContain('secret key');
  expect(await jonas.device.messages.getMessage(row.id)).toMatchObject({ status: 'failed' });
});

// Screen and store can differ: after `PERSISTENCE_FAILED` the writer sees a failure while the row
// says `sent`. `AUTH_REQUIRED` is about the token and not the message, so it goes on waiting and
// `say` doesn't reject.
test.each<[response: { code?: string; reason?: string }, onScreen: string, inStore: string]>([
  [{ code: 'INTERNAL_ERROR' }, 'failed', 'failed'],
  [{ code: 'PERSISTENCE_FAILED' }, 'failed', 'sent'],
  [{ reason: 'something new' }, 'failed', 'failed'],
  [{ reason: 'AUTH_REQUIRED' }, 'sending', 'sending'],
])('the refusal %j leaves the message "%s" on the screen and "%s" in store', async (response, onScreen, inStore) => {
  const text = `refused ${JSON.stringify(response)}`;
  const push = vi.spyOn(Topic.prototype, 'push').mockResolvedValue({ status: 'error', response });
  const sending = mara.say(chat, text);
  // The error carries the server's reason if there is one. A response with just a code, such as
  // `INTERNAL_ERROR`, ends in the general text.
  if (onScreen === 'failed') await expect(sending).rejects.toThrow(response.reason ?? 'Failed to send message');
  else await sending;
  expect(find(mara, text)).toMatchObject({ status: onScreen });
  expect((await stored(mara))[0]).toMatchObject({ content: text, status: inStore });
  push.mockRestore();
  const message = find(mara, text);
  // Besides showing that a refused message can still be sent, this leaves no unsent message behind
  // for the next call of `arrived`.
  if (message) await mara.on(() => mara.service.retryMessage(message));
  await arrived(text);
});

test('words that wait for a forwarded message leave when that was refused and is deleted', async () => {
  const push = vi.spyOn(Topic.prototype, 'push').mockResolvedValue({ status: 'error', response: { code: 'INTERNAL_ERROR' } });
  const input = { conversationId: chat, type: 'text' as const };
  // The id is chosen beforehand, so that the second message can name the first in `follows`.
  const forward = newId();
  await expect(mara.on(() => mara.service.sendMessage({ ...input, id: forward, content: 'no joke' }))).rejects.toThrow();
  await mara.on(() => mara.service.sendMessage({ ...input, content: 'do you know this one?', follows: forward }));
  push.mockRestore();
  await mara.on(() => mara.service.retryPendingMessages());
  // The server accepts messages again, yet the words stay: the general retry leaves the refused
  // message alone, and what follows it must not overtake it.
  expect(find(mara, 'do you know this one?')).toMatchObject({ status: 'sending' });
  // With the forwarded message gone there is nothing left to wait for, and the words leave without
  // another request to retry.
  await mara.on(() => mara.service.deleteMessage(forward, false));
  await arrived('do you know this one?');
});
