import { eq } from 'drizzle-orm';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { apiClient } from '@/api/requests/api-client';
import { createConversation, getConversation } from '@/api/requests/conversations-api';
import { addParticipants, updateConversationParticipantStatus } from '@/api/requests/participants-api';
import { SignalSenderKeyStore } from '@/crypto/groups/sender-key-store';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { registerKeys } from '@/crypto/keys/register-keys';
import { messages } from '@/data/schema/messages';
import { clock } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let amina: ChattingDevice;
let group: string;

beforeEach(() => {
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  const device = (name: string) => chattingDevice(server, `${name}@mivra.example`, `${name}-phone`);
  [mara, jonas, amina] = [await device('mara'), await device('jonas'), await device('amina')];
  await goOnline(mara, jonas, amina);
});
afterAll(async () => {
  for (const device of [mara, jonas, amina]) await device.close();
  await server.close();
});

async function goOnline(...devices: ChattingDevice[]) {
  for (const device of devices) device.goOnline();
  for (const device of devices) await soon(() => expect(device.connection.getState().isConnected).toBe(true));
}
const texts = async ({ device }: ChattingDevice) =>
  (await device.messages.getMessagesByConversation(group, 100)).reverse().map(({ content }) => content);
/** What everybody has read, in the order of writing. */
const haveRead = (expected: Record<string, ChattingDevice[]>) =>
  soon(async () => {
    for (const device of [mara, jonas, amina]) {
      const read = Object.keys(expected).filter((text) => expected[text]?.includes(device));
      expect(await texts(device), device.deviceId).toEqual(read);
    }
  });

const placeOf = async ({ userId }: ChattingDevice) => {
  const { participants = [] } = await mara.on(() => getConversation(group));
  return participants.find((participant) => participant.userId === userId)?.id as string;
};
/** By themselves, or because an admin removes them. */
const leave = async (device: ChattingDevice, by = device) => {
  const place = await placeOf(device);
  await by.on(() => updateConversationParticipantStatus(place, 'left'));
};
const keysOf = ({ db }: ChattingDevice) => new SignalSenderKeyStore(db).getSenderKeysForConversation(group);
const add = (device: ChattingDevice) => mara.on(() => addParticipants(group, [device.userId]));

test('a group from its first message to somebody’s return', async () => {
  const [all, two] = [
    [mara, jonas, amina],
    [mara, jonas],
  ];
  group = (await mara.on(() => createConversation({ type: 'group', name: 'Choir', participants: [jonas.userId] }))).id;
  const read: Record<string, ChattingDevice[]> = { welcome: two };
  await mara.say(group, 'welcome');
  await haveRead(read);
  await jonas.say(group, 'hello');
  read.hello = two;
  await haveRead(read);

  await add(amina);
  await mara.say(group, 'this is Amina');
  await amina.say(group, 'good evening');
  Object.assign(read, { 'this is Amina': all, 'good evening': all });
  await haveRead(read);

  // She is removed while she is away. What was written before that is hers, what comes after is not.
  amina.goOffline();
  await jonas.say(group, 'see you tomorrow');
  await leave(amina, mara);
  await jonas.say(group, 'about her present');
  await goOnline(amina);
  Object.assign(read, { 'see you tomorrow': all, 'about her present': two });
  await haveRead(read);
  await soon(async () => expect(await keysOf(amina)).toEqual([]));

  await add(amina);
  await jonas.say(group, 'there you are again');
  await amina.say(group, 'what did I miss?');
  Object.assign(read, { 'there you are again': all, 'what did I miss?': all });
  await haveRead(read);

  await leave(jonas);
  await amina.say(group, 'did he say why?');
  await mara.say(group, 'no');
  Object.assign(read, { 'did he say why?': [mara, amina], no: [mara, amina] });
  await haveRead(read);
}, 60_000);

/** The server names somebody as a reader who is none. */
function nameAsReader({ userId, deviceId }: ChattingDevice) {
  const { get } = apiClient;
  const asked = vi.spyOn(apiClient, 'get').mockImplementation(async (url, ...rest) => {
    const answer = (await get.call(apiClient, url, ...rest)) as { data: { participants: object[] } };
    if (url.endsWith('/participants/devices')) answer.data.participants.push({ user_id: userId, devices: [{ device_id: deviceId }] });
    return answer as never;
  });
  return { asked, handed: vi.spyOn(mara.device.groups.distribution, 'pushWithAck') };
}

test('nobody reads along whom the person doesn’t see among the members', async () => {
  const { asked, handed } = nameAsReader(jonas);
  const sending = mara.say(group, 'between us');
  await mara.on(() => mara.device.groups.membership.handleMemberAdded(group, jonas.userId, 9, {} as never).catch(() => {}));
  expect(await sending).toBe('waiting');
  const isTold = () => mara.device.store.getState().hasHiddenMember[group];
  expect(isTold()).toBe(true);
  expect(JSON.stringify(handed.mock.calls.map(([, , payload]) => payload))).not.toContain(jonas.userId);
  asked.mockRestore();
  await soon(async () => expect((await texts(amina)).at(-1)).toBe('between us'));
  expect(await texts(jonas)).not.toContain('between us');
  await soon(() => expect(isTold()).toBe(false));
}, 60_000);

test('who waits to be let in reads nothing yet, and holds up nobody', async () => {
  const settings = { requireAdminApproval: true };
  const club = await mara.on(() => createConversation({ type: 'group', name: 'Club', participants: [jonas.userId], settings }));
  await jonas.on(() => addParticipants(club.id, [amina.userId]));
  await soon(async () => expect((await mara.device.conversations.getParticipant(club.id, amina.userId))?.status).toBe('pending'));
  const { asked, handed } = nameAsReader(amina);
  handed.mockClear();
  expect(await mara.say(club.id, 'shall we let her in?')).toBe('sent');
  const pushed = JSON.stringify(handed.mock.calls.map(([, , payload]) => payload));
  expect([pushed.includes(jonas.userId), pushed.includes(amina.userId)]).toEqual([true, false]);
  asked.mockRestore();
}, 60_000);

test('who is taken out reads nothing new, even if the server keeps quiet about it', async () => {
  const ownKey = async () => (await mara.device.groups.cipher.getOrCreateSenderKey(group)).senderKeyId;
  const { get } = apiClient;
  // He left by himself, so he is asked.
  await add(jonas);
  await mara.say(group, 'will he come?');
  const place = await placeOf(jonas);
  await jonas.on(() => updateConversationParticipantStatus(place, 'active'));
  await mara.say(group, 'with Jonas');
  await soon(async () => expect((await texts(jonas)).at(-1)).toBe('with Jonas'));
  expect(await texts(jonas)).not.toContain('will he come?');
  const [former, epoch] = [await ownKey(), await mara.on(() => mara.device.groups.cipher.fetchGroupEpoch(group))];
  const asked = vi.spyOn(apiClient, 'get').mockImplementation(async (url, ...rest) => {
    const answer = await get.call(apiClient, url, ...rest);
    return (url.endsWith('/group-epoch') ? { data: { group_epoch: epoch } } : answer) as never;
  });
  await leave(jonas, mara);
  await mara.say(group, 'without him');
  expect(await ownKey()).not.toBe(former);
  asked.mockRestore();
  await soon(async () => expect((await texts(amina)).slice(-2)).toEqual(['with Jonas', 'without him']));
}, 60_000);

test('nothing leaves under an epoch that is none: nobody could read it', async () => {
  const { get } = apiClient;
  const epoch = await mara.on(() => mara.device.groups.cipher.fetchGroupEpoch(group));
  const asked = vi.spyOn(apiClient, 'get');
  const answer = (group_epoch: unknown) =>
    asked.mockImplementation(async (url, ...rest) =>
      url.endsWith('/group-epoch') ? ({ data: { group_epoch } } as never) : get.call(apiClient, url, ...rest),
    );
  answer('soon');
  await expect(mara.say(group, 'never')).rejects.toThrow('Please try again');
  answer(String(epoch));
  await mara.say(group, 'now');
  asked.mockRestore();
  await soon(async () => expect((await texts(amina)).at(-1)).toBe('now'));
}, 60_000);

test('what everybody has read counts as sent, though its writer was removed before they heard so', async () => {
  const { id } = await mara.on(() => createConversation({ type: 'group', name: 'Farewell', participants: [jonas.userId, amina.userId] }));
  const last = async ({ device }: ChattingDevice) => (await device.messages.getMessagesByConversation(id, 1))[0];
  await soon(async () => expect(await amina.device.conversations.getParticipant(id, amina.userId)).toBeDefined());
  await amina.say(id, 'before');
  server.controls.loseReplies(100);
  const saying = amina.say(id, 'my last word');
  await soon(async () => expect((await last(jonas))?.content).toBe('my last word'));
  const place = await amina.device.conversations.getParticipant(id, amina.userId);
  await mara.on(() => updateConversationParticipantStatus(place?.id ?? '', 'left'));
  server.controls.loseReplies(0);
  server.controls.dropSockets(amina.userId);
  await saying;
  await soon(async () => expect(await last(amina)).toMatchObject({ content: 'my last word', status: 'sent' }));
  await amina.say(id, 'too late').catch(() => {});
  await soon(async () => expect(await last(amina)).toMatchObject({ content: 'too late', status: 'failed' }));
}, 60_000);

test('a device that lost its keys, or the text before it was stored, gets it from the sender', async () => {
  const before = await Promise.all([mara, amina].map(texts));
  const haveBoth = (...news: string[]) =>
    soon(async () => expect(await Promise.all([mara, amina].map(texts))).toEqual(before.map((known) => [...known, ...news])));
  amina.goOffline();
  await mara.say(group, 'for your old phone');
  await amina.on(async () => {
    const keys = new KeyGenerationService(amina.db);
    await keys.clearAndRegenerateKeys();
    await registerKeys(keys, amina.deviceId);
  });
  // Sessions that were made just now count as good for a while.
  const { now } = clock;
  vi.spyOn(clock, 'now').mockImplementation(() => now() + 60_000);
  await goOnline(amina);
  await mara.say(group, 'for your new one');
  await haveBoth('for your old phone', 'for your new one');

  // As if the app had ended between opening and storing it. The server hands over again what came in the last seconds.
  await mara.say(group, 'and one more');
  await haveBoth('for your old phone', 'for your new one', 'and one more');
  await amina.db.delete(messages).where(eq(messages.content, 'and one more'));
  server.controls.dropSockets(amina.userId);
  await haveBoth('for your old phone', 'for your new one', 'and one more');
}, 60_000);

test('what was written in a tunnel leaves together: its readers get one key for all of it', async () => {
  const before = await texts(amina);
  const written = Array.from({ length: 12 }, (_, n) => `in the dark, ${n}`);
  mara.goOffline();
  for (const text of written) await mara.say(group, text);
  const handedOut = vi.spyOn(mara.device.groups.distribution, 'distributeSenderKey');
  await goOnline(mara);
  await soon(async () => expect(await texts(amina)).toEqual([...before, ...written]));
  expect(handedOut).toHaveBeenCalledTimes(1);
}, 60_000);

test('who has joined gets nothing of before, also when they ask for it', async () => {
  const anHourAgo = new Date(clock.now() - 3_600_000).toISOString();
  const row = { type: 'text' as const, conversationId: group, senderId: mara.userId, senderDeviceId: mara.deviceId };
  const encrypt = vi.spyOn(mara.device.encryption, 'encryptMessageForDevice');
  for (const [id, createdAt] of [
    ['early', anHourAgo],
    ['late', clock.iso()],
  ] as const) {
    await mara.device.messages.createMessage({ ...row, id, content: id, createdAt, status: 'sent' });
    await amina.askFor({ ...row, id });
  }
  await soon(() => expect(encrypt).toHaveBeenCalled());
  expect(encrypt.mock.calls.map(([{ content }]) => content)).toEqual(['late']);
}, 60_000);

test('a message goes from every device when its group keeps it no longer', async () => {
  const settings = { autoDeleteDuration: '5s' };
  const created = await mara.on(() => createConversation({ type: 'group', name: 'Surprise', participants: [jonas.userId], settings }));
  group = created.id;
  await mara.say(group, 'the cake is in the cellar');
  await soon(async () => expect(await texts(jonas)).toHaveLength(1));
  await soon(async () => expect([await texts(mara), await texts(jonas)]).toEqual([[], []]));
});
