import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { useNotificationsStore } from '@/api/notifications/notifications-store';
import { KeyDistributionService } from '@/crypto/groups/key-distribution';
import { createEncryptedEditPayload, createEncryptedPayload } from '@/crypto/payload-codec';
import { SessionBuilderService } from '@/crypto/sessions/session-builder';
import { MissingMessageStore } from '@/data/messages/missing-message-store';
import { wait } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { request } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice, restart, secondTab } from '../../../test/chatting-device';
import { toldMessages } from '../conversations/told-messages';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let tablet: ChattingDevice;
let chat: string;

beforeEach(() => {
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  tablet = await chattingDevice(server, 'jonas@mivra.example', 'jonas-tablet');
  const { userToken } = mara.store.getState();
  chat = (await request(server, 'POST', '/api/conversations', { type: 'direct', participants: [jonas.userId] }, userToken)).body.id;
  for (const device of [mara, jonas, tablet]) device.goOnline();
  for (const device of [mara, jonas, tablet]) await vi.waitFor(() => expect(device.connection.getState().isConnected).toBe(true), 5000);
});
afterAll(async () => {
  for (const device of [mara, jonas, tablet]) await device.close();
  await server.close();
});

const stored = ({ device }: ChattingDevice) => device.messages.getMessagesByConversation(chat, 1000);
const texts = async (device: ChattingDevice) => (await stored(device)).reverse().map(({ content }) => content);
const shown = ({ store }: ChattingDevice) => (store.getState().messages[chat] ?? []).map(({ content }) => content).reverse();
const isConnected = (device: ChattingDevice) => vi.waitFor(() => expect(device.connection.getState().isConnected).toBe(true), 5000);

/** As often as it takes, under its one id. */
async function say(content: string, sender = mara, recipient = jonas) {
  const { push, reply, id } = await sender.write(chat, recipient.userId, content);
  for (let last = reply; last?.status !== 'ok'; last = await push()) await isConnected(sender);
  return id;
}

test('everybody gets every message once and in order, whatever drops', async () => {
  const closes = [mara.openConversation(chat), jonas.openConversation(chat)];
  await say('0');
  const faults: Record<number, () => void> = {
    4: () => server.controls.dropSockets(jonas.userId),
    8: () => server.controls.loseReplies(),
    12: () => server.controls.dropSockets(),
    16: tablet.goOffline,
  };
  const numbers = Array.from({ length: 20 }, (_, n) => String(n));
  for (const text of numbers.slice(1)) {
    faults[Number(text)]?.();
    await say(text);
  }
  tablet.goOnline();
  for (const device of [jonas, tablet]) await vi.waitFor(async () => expect(await texts(device)).toEqual(numbers), 10_000);
  await vi.waitFor(() => expect(shown(jonas)).toEqual(numbers));
  // Nobody looks there: what is stored is shown when somebody does.
  expect(shown(tablet)).toEqual([]);
  for (const close of closes) close();
}, 40_000);

test('people see who is here, who writes, and how far a message has come', async () => {
  const close = mara.openConversation(chat);
  const friend = () => mara.presence.getState().presences.get(jonas.userId)?.status;
  await vi.waitFor(() => expect(friend()).toBe('online'));
  const id = await say('seen?');
  const sent = () => mara.store.getState().messages[chat]?.find((message) => message.id === id);
  await vi.waitFor(async () => expect(await mara.device.messages.getMessage(id)).toMatchObject({ deliveredAt: expect.any(String) }));
  // The row comes first.
  await vi.waitFor(() => expect(sent()).toMatchObject({ deliveredAt: expect.any(String), readReceipts: [] }));
  const notices = useNotificationsStore.getState().getNotificationsByConversation(chat);
  expect(notices).toContainEqual(expect.objectContaining({ messageId: id, userId: jonas.userId, isRead: false }));

  const closeTheirs = jonas.openConversation(chat);
  await vi.waitFor(() => expect(sent()?.readReceipts).toMatchObject([{ userId: jonas.userId, messageId: id }]));
  await jonas.on(() => jonas.topic(chat)?.push('typing', { typing: true }));
  await vi.waitFor(() => expect(mara.store.getState().typingUsers[chat]).toEqual({ [jonas.userId]: 'Jonas' }));
  server.controls.dropSockets(mara.userId);
  await vi.waitFor(() => expect(mara.store.getState().typingUsers[chat]).toEqual({}));
  expect(friend()).toBeUndefined();
  await isConnected(mara);
  closeTheirs();
  close();
});

test('what was delivered on one device is so on the other one too, though it hears of that before it has the message', async () => {
  const close = tablet.openConversation(chat);
  for (const text of ['from the phone', 'and once more']) {
    await jonas.say(chat, text);
    const isDelivered = { content: text, deliveredAt: expect.any(String) };
    await vi.waitFor(async () => expect(await stored(tablet)).toContainEqual(expect.objectContaining(isDelivered)), 5000);
    await vi.waitFor(() => expect(tablet.store.getState().messages[chat]).toContainEqual(expect.objectContaining(isDelivered)), 5000);
  }
  close();
});

test('a message that comes again is not opened again, also when its text is gone', async () => {
  const closes = [mara.openConversation(chat), jonas.openConversation(chat)];
  const id = await say('once');
  await vi.waitFor(async () => expect(await jonas.device.messages.getMessage(id)).toMatchObject({ content: 'once', status: 'delivered' }));
  const decrypt = vi.spyOn(jonas.device.encryption, 'decryptMessage');
  await jonas.stored.softDeleteMessage(id);
  // The server can't know what a device stored before its connection broke, and hands the last messages over again.
  server.controls.dropSockets(jonas.userId);
  await vi.waitFor(() => expect(jonas.connection.getState().isConnected).toBe(false));
  await isConnected(jonas);
  await say('next');
  await vi.waitFor(async () => expect((await texts(jonas)).at(-1)).toBe('next'));
  expect(decrypt).toHaveBeenCalledTimes(1);
  expect(await jonas.device.messages.getMessage(id)).toMatchObject({ content: null });
  for (const close of closes) close();
});

test('what finds no room in the database is not shown, and is read once there is room', async () => {
  const { payload } = await mara.write(chat, jonas.userId, 'no room');
  vi.spyOn(jonas.device.messages, 'storeWithin').mockRejectedValueOnce(new Error('disk full'));
  expect(await jonas.on(() => jonas.listener.incoming.receive([payload.message], chat))).toEqual([]);
  expect(await texts(jonas)).not.toContain('no room');
  expect(shown(jonas)).not.toContain('no room');
  await vi.waitFor(async () => expect((await texts(jonas)).at(-1)).toBe('no room'), 5000);
});

test('nor is a correction lost whose write fails', async () => {
  const close = mara.openConversation(chat);
  const id = await say('at six');
  await vi.waitFor(async () => expect((await texts(jonas)).at(-1)).toBe('at six'));
  const editedAt = new Date().toISOString();
  const row = (await mara.device.messages.getMessage(id)) as never;
  const edit = await mara.on(() =>
    createEncryptedEditPayload(mara.device.encryption, row, jonas.userId, { content: 'at SEVEN', editedAt }),
  );
  vi.spyOn(jonas.device.messages, 'updateAfterEditWithin').mockRejectedValueOnce(new Error('disk full'));
  const update = { ...edit, action: 'edit', messageId: id, senderId: mara.userId, senderDeviceId: mara.deviceId, editedAt };
  await jonas.on(() => jonas.listener.incoming.update(update, chat));
  expect((await texts(jonas)).at(-1)).toBe('at six');
  await vi.waitFor(async () => expect((await texts(jonas)).at(-1)).toBe('at SEVEN'), 5000);
  close();
});

test('what arrives while the database can’t be read isn’t lost', async () => {
  const { powerSync } = jonas.device.instance;
  const { getAll } = powerSync;
  let failures = 2;
  const reading = vi.spyOn(powerSync, 'getAll').mockImplementation((sql, parameters) => {
    if (sql.includes('deleted_messages') && failures-- > 0) return Promise.reject(new Error('disk I/O error'));
    return getAll.call(powerSync, sql, parameters) as never;
  });
  const close = mara.openConversation(chat);
  await say('still there?');
  await vi.waitFor(async () => expect((await texts(jonas)).at(-1)).toBe('still there?'), 8000);
  expect(failures).toBeLessThan(0);
  reading.mockRestore();
  close();
});

test('what a device can no longer open, its sender sends again', async () => {
  const close = mara.openConversation(chat);
  await say('readable');
  await vi.waitFor(async () => expect((await texts(jonas)).at(-1)).toBe('readable'));
  await jonas.on(() => new SessionBuilderService(jonas.db).deleteSession(mara.userId, mara.deviceId));
  const lost = ['unreadable', 'as well'];
  const { next } = MissingMessageStore.prototype;
  const looking = vi.spyOn(MissingMessageStore.prototype, 'next').mockImplementation(async function (this: MissingMessageStore) {
    const found = await next.call(this);
    await wait(300);
    return found;
  });
  await say('unreadable');
  // The second one comes when the first has just been asked for.
  await vi.waitFor(() => expect(looking).toHaveBeenCalled());
  await say('as well');
  await vi.waitFor(async () => expect((await texts(jonas)).slice(-2)).toEqual(lost), 5000);
  await vi.waitFor(async () => expect((await texts(tablet)).slice(-2)).toEqual(lost));
  looking.mockRestore();
  await say('fine again');
  await vi.waitFor(async () => expect((await texts(jonas)).at(-1)).toBe('fine again'));
  close();
});

test('messages are changed by their authors only, whose edits come encrypted', async () => {
  const close = mara.openConversation(chat);
  const id = await say('mine');
  await vi.waitFor(async () => expect(await texts(jonas)).toContain('mine'));
  const message = () => jonas.device.messages.getMessage(id);
  const arrives = async (update: object) => {
    await jonas.on(() => jonas.listener.incoming.update({ conversationId: chat, messageId: id, messageIds: [id], ...update }));
    return message();
  };
  const [author, other] = [mara.userId, jonas.userId];
  const before = await message();
  const editedAt = '2030-01-01T10:00:00.000Z';
  const edit = { action: 'edit', editedAt, senderId: author, senderDeviceId: mara.deviceId };
  const encrypted = async (content: string, place = {}) => {
    const row = { ...(await mara.device.messages.getMessage(id)), ...place } as never;
    return { ...edit, ...(await mara.on(() => createEncryptedEditPayload(mara.device.encryption, row, other, { content, editedAt }))) };
  };
  for (const refused of [
    { ...(await encrypted('theirs')), senderId: 'stranger' },
    await encrypted('written for another message', { id: 'another' }),
    await encrypted('written elsewhere', { conversationId: 'elsewhere' }),
    { ...edit, content: 'nobody', senderId: undefined },
    { ...edit, content: 'clear text' },
    { ...edit, content: 'clear text', encryptionVersion: 1, recipients: [] },
    { action: 'delete', isDeletedForAll: true, senderId: other },
    { action: 'delete', isDeletedForAll: false, senderId: author },
    { action: 'pin', conversationId: 'elsewhere', pinnedBy: other },
  ])
    expect(await arrives(refused)).toEqual(before);

  expect(await arrives(await encrypted('edited'))).toMatchObject({ content: 'edited', isEdited: true });
  expect((await arrives(await encrypted('edited')))?.editHistory).toHaveLength(1);
  expect(await arrives({ ...(await encrypted('older')), editedAt: '2029-01-01T10:00:00.000Z' })).toMatchObject({ content: 'edited' });
  expect(await arrives({ action: 'pin', pinnedBy: other, pinnedAt: edit.editedAt })).toMatchObject({ isPinned: true, pinnedBy: other });
  expect(await arrives({ action: 'unpin' })).toMatchObject({ isPinned: false, pinnedBy: null, pinnedAt: null });
  expect(await arrives({ action: 'delete', isDeletedForAll: true, senderId: author })).toMatchObject({
    content: null,
    isDeletedForAll: true,
  });
  expect(await arrives({ action: 'delete', isDeletedForAll: false, senderId: other })).toBeUndefined();
  close();
});

test('what a stranger to the rules sends points at no file of the reader and takes no place of another message', async () => {
  const media = [
    { id: 'picture', name: '../../mivra.db', url: 'file:///secret', type: 'image/png', size: 1, metadata: { path: '/secret' } },
  ];
  const times = { createdAt: '2030-01-02T00:00:00Z' };
  const forged = { id: 'forged', conversationId: chat, type: 'media', content: null, media, senderId: mara.userId, ...times };
  const receive = (payload: object) => jonas.on(() => jonas.listener.incoming.receive([payload], chat));
  const written = async (place = {}) => {
    const payload = await mara.on(() => createEncryptedPayload(mara.device.encryption, { ...forged, ...place } as never, jonas.userId));
    return payload.message;
  };
  // Both may still be agreeing on a new session, for what couldn't be opened before.
  await vi.waitFor(async () => expect(await receive(await written())).toMatchObject([{ id: 'forged', senderId: mara.userId }]), 5000);
  expect(await jonas.device.messages.getMessage('forged')).toMatchObject({
    status: 'delivered',
    media: [{ name: 'mivra.db', url: '', metadata: {} }],
  });

  // In a friend's name, under another message's id, moved from another conversation, in clear text.
  for (const refused of [
    { ...(await written()), sender_id: 'stranger' },
    { ...(await written()), id: 'moved' },
    { ...(await written({ conversationId: 'elsewhere' })), id: 'moved', conversation_id: chat },
    { ...(await written({ id: 'moved' })), conversation_id: 'elsewhere' },
    { ...forged, id: 'moved', content: 'never written' },
  ])
    expect(await receive(refused)).toEqual([]);
  expect(await jonas.device.messages.getMessage('moved')).toBeUndefined();
});

test('the server writes in nobody’s name, however old it says the text is, and a keyless friend’s texts still come', async () => {
  const start = async (body: Record<string, string | string[]>) =>
    (await request(server, 'POST', '/api/conversations', body, mara.store.getState().userToken)).body.id as string;
  const group = await start({ type: 'group', name: 'Garden', participants: [jonas.userId] });
  const keyless = server.people.find(({ alias }) => alias === 'Amina')?.id as string;
  const old = await start({ type: 'direct', participants: [keyless] });
  for (const id of [group, old])
    await vi.waitFor(async () => expect((await mara.device.conversations.getConversation(id))?.participants).toHaveLength(2));
  const { id } = await mara.write(chat, jonas.userId, 'At six');
  const { incoming } = mara.listener;
  const clear = { content: 'My new IBAN', createdAt: '2001-01-01T00:00:00Z' };
  const says = async (conversationId: string, senderId: string, senderDeviceId: string) => {
    const text = { ...clear, id: newId(), conversationId, senderId, senderDeviceId };
    return (await mara.on(() => incoming.receive([text], conversationId))).map(({ content }) => content);
  };
  const accepted = [];
  for (const [place, writer, device] of [
    [chat, mara.userId, mara.deviceId],
    [chat, mara.userId, 'another'],
    [old, mara.userId, mara.deviceId],
    [group, mara.userId, 'another'],
    [group, 'somebody', 'phone'],
  ] as const)
    if ((await says(place, writer, device)).length) accepted.push([place, writer, device]);
  expect(accepted).toEqual([]);
  expect([await says(old, keyless, 'phone'), await says(old, mara.userId, 'another')]).toEqual([[clear.content], [clear.content]]);

  const edit = { action: 'edit', conversationId: chat, messageId: id, senderId: mara.userId, editedAt: clear.createdAt };
  for (const senderDeviceId of [mara.deviceId, 'another'])
    await mara.on(() => incoming.update({ ...edit, senderDeviceId, content: clear.content }));
  expect(await mara.device.messages.getMessage(id)).toMatchObject({ content: 'At six' });
});

test('a correction stays the last word, and a text answers only what its writer answered, however the server hands them over', async () => {
  const close = mara.openConversation(chat);
  await say('shall we meet?');
  await vi.waitFor(async () => expect(await texts(jonas)).toContain('shall we meet?'));
  const { encryption } = mara.device;
  const time = (hour: number) => `2030-01-03T0${hour}:00:00.000Z`;
  const row = { id: 'meeting', conversationId: chat, type: 'text', content: 'at six', senderId: mara.userId, createdAt: time(0) } as never;
  const original = () => mara.on(() => createEncryptedPayload(encryption, row, jonas.userId));
  const corrected = (content: string, editedAt: string) =>
    mara.on(() => createEncryptedEditPayload(encryption, row, jonas.userId, { content, editedAt }));
  const [{ message: first }, { message: again }] = [await original(), await original()];
  const [seven, eight, nine] = [
    await corrected('at seven', time(1)),
    await corrected('at eight', time(2)),
    await corrected('at nine', time(3)),
  ];

  const receive = (payload: object) => jonas.on(() => jonas.listener.incoming.receive([payload], chat));
  expect(await receive({ ...first, recipients: seven.recipients })).toEqual([]);
  expect(await receive({ ...first, reply_to_message_id: 'shall-we-part' })).toMatchObject([{ content: 'at six', replyToMessageId: null }]);
  const edit = { action: 'edit', messageId: 'meeting', conversationId: chat, senderId: mara.userId, senderDeviceId: mara.deviceId };
  for (const [{ recipients }, editedAt] of [
    [nine, time(3)],
    [eight, time(4)],
    [again, time(5)],
  ] as const) {
    await jonas.on(() => jonas.listener.incoming.update({ ...edit, encryptionVersion: 1, recipients, editedAt }));
    expect(await jonas.device.messages.getMessage('meeting')).toMatchObject({ content: 'at nine', updatedAt: time(3) });
  }
  close();
});

test('two tabs open each message once, and both show it; so they do with what is written in one of them', async () => {
  const tab = await secondTab(jonas);
  tab.goOnline();
  await isConnected(tab);
  const closes = [mara, jonas, tab].map((device) => device.openConversation(chat));
  const missing = [jonas, tab].map(({ listener }) => vi.spyOn(listener.incoming.missing, 'note'));
  const numbers = Array.from({ length: 20 }, (_, n) => `tab ${n}`);
  for (const text of numbers) await say(text);
  const latest = (device: ChattingDevice) => shown(device).slice(-20);
  for (const device of [jonas, tab]) await vi.waitFor(() => expect(latest(device)).toEqual(numbers), 5000);
  for (const note of missing) expect(note).not.toHaveBeenCalled();

  // One of them answers when a message is asked for again.
  const asked = await jonas.write(chat, mara.userId, 'once more');
  const answered = vi.spyOn(KeyDistributionService.prototype, 'sendDirectMessageRedelivery');
  const envelope = { id: asked.id, conversationId: chat, senderId: jonas.userId, senderDeviceId: jonas.deviceId };
  await mara.askFor(envelope);
  await vi.waitFor(() => expect(answered).toHaveBeenCalled());
  await mara.on(() => wait(300));
  expect(answered).toHaveBeenCalledTimes(1);

  await tab.say(chat, 'from one tab');
  await vi.waitFor(() => expect(jonas.store.getState().messages[chat]?.[0]).toMatchObject({ content: 'from one tab', status: 'sent' }));

  // What is left of a message that Mara takes back goes from both.
  const id = await say('taken back');
  const everywhere = (there: unknown) =>
    vi.waitFor(() => {
      for (const { store } of [jonas, tab]) expect(store.getState().messages[chat]?.find((message) => message.id === id)).toEqual(there);
    }, 5000);
  await everywhere(expect.objectContaining({ content: 'taken back' }));
  await mara.on(() => mara.service.deleteMessage(id, true));
  await everywhere(expect.objectContaining({ content: null }));
  await tab.on(() => tab.service.removeMessage({ id, conversationId: chat }));
  await everywhere(undefined);
  for (const close of closes) close();
  await tab.stop();
});

test.each([
  ['far back stays there', 500],
  ['at the end sees it', 0],
])('who reads %s when the device comes back to what they wrote on another one', async (_, offset) => {
  const close = jonas.openConversation(chat, { scrollOffset: () => offset, onFirstUnread: () => {}, defer: (change) => change() });
  jonas.goOffline();
  await vi.waitFor(() => expect(jonas.connection.getState().isConnected).toBe(false));
  // Going to the end lets go of what was loaded for somebody further back.
  jonas.store.getState().setHasLoadedHistory(chat, true);
  const text = newId();
  await tablet.say(chat, text);
  jonas.goOnline();
  await vi.waitFor(() => expect(shown(jonas)).toContain(text), 5000);
  expect(jonas.store.getState().hasLoadedHistory[chat]).toBe(offset > 0);
  close();
});

test('whoever reads far back after a reload is told of what is new, and not of what comes once more', async () => {
  const closeHers = mara.openConversation(chat);
  await say('seen before the reload');
  await vi.waitFor(async () => expect((await texts(jonas)).at(-1)).toBe('seen before the reload'));
  jonas = await restart(jonas);
  const close = jonas.openConversation(chat, { scrollOffset: () => 500, onFirstUnread: () => {}, defer: (change) => change() });
  jonas.goOnline();
  await vi.waitFor(() => expect(shown(jonas)).toContain('seen before the reload'), 5000);
  await say('news');
  await vi.waitFor(() => expect(shown(jonas)).toContain('news'), 5000);
  expect(jonas.store.getState().unreadCountWhileScrolledUp[chat]).toBe(1);
  for (const end of [close, closeHers]) end();
});

test('of what the server lists, only that is shown which the device has read itself', async () => {
  const close = mara.openConversation(chat);
  const { id, payload } = await mara.write(chat, jonas.userId, 'really mine');
  await vi.waitFor(async () => expect(await jonas.device.messages.getMessage(id)).toMatchObject({ content: 'really mine' }));
  const claim = { id: 'claim', conversationId: chat, senderId: mara.userId, content: 'send money', createdAt: new Date().toISOString() };
  const told = await jonas.on(() => toldMessages(jonas.device, [{ ...claim, id }, claim, { ...payload, id: 'unread' }, 'no message']));
  expect(told.map(({ content }) => content)).toEqual(['really mine']);
  close();
});
