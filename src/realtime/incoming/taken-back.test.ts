import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createConversation } from '@/api/requests/conversations-api';
import { addParticipants, updateConversationParticipantStatus } from '@/api/requests/participants-api';
import { unreadCounts } from '@/data/conversations/unread';
import { clock } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice, startAfresh } from '../../../test/chatting-device';

let server: RunningServer;
let mara: ChattingDevice;
let tablet: ChattingDevice;
let jonas: ChattingDevice;
let amina: ChattingDevice;
let group: string;

let passed = 0;
const { now } = clock;

beforeEach(() => {
  vi.spyOn(clock, 'now').mockImplementation(() => now() + passed);
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  const device = (name: string, kind = 'phone') => chattingDevice(server, `${name}@mivra.example`, `${name}-${kind}`);
  [mara, tablet, jonas, amina] = [await device('mara'), await device('mara', 'tablet'), await device('jonas'), await device('amina')];
  for (const one of [mara, tablet, jonas, amina]) await online(one);
});
afterAll(async () => {
  for (const device of [mara, tablet, jonas, amina]) await device.close();
  await server.close();
});

async function online(device: ChattingDevice) {
  device.goOnline();
  await soon(() => expect(device.connection.getState().isConnected).toBe(true));
}
const rows = async ({ device }: ChattingDevice) => (await device.messages.getMessagesByConversation(group, 100)).reverse();
const texts = async (device: ChattingDevice) => (await rows(device)).map(({ content }) => content);
const say = async (content: string, ...readers: ChattingDevice[]) => {
  await mara.say(group, content);
  for (const reader of [mara, ...readers]) await soon(async () => expect((await texts(reader)).at(-1)).toBe(content));
  return (await rows(mara)).at(-1)?.id ?? '';
};

async function whileOut(happens: () => Promise<unknown>) {
  await soon(async () => expect(await mara.device.conversations.getParticipant(group, amina.userId)).toBeDefined());
  const place = await mara.device.conversations.getParticipant(group, amina.userId);
  await mara.on(() => updateConversationParticipantStatus(place?.id ?? '', 'left'));
  await happens();
  // What is under way at the moment of their return is theirs as well.
  passed += 60_000;
  await mara.on(() => addParticipants(group, [amina.userId]));
}

test('who is removed and taken back has all of their first time, and nothing of in between from any device of its author', async () => {
  group = (await mara.on(() => createConversation({ type: 'group', name: 'Choir', participants: [jonas.userId, amina.userId] }))).id;
  const [plain, corrected] = [await say('at eight', tablet, jonas, amina), await say('in the hal', tablet, jonas, amina)];
  amina.goOffline();
  await say('bring cake', tablet, jonas);
  let secret = '';
  await whileOut(async () => {
    secret = await say('her present', tablet, jonas);
    await mara.on(() => mara.service.editMessage(corrected, 'in the hall'));
  });
  await say('there you are', tablet, jonas);

  // On a device that has nothing of it, what she hadn't read comes once more.
  amina = await startAfresh(server, amina);
  await online(amina);
  await soon(async () => expect(await texts(amina)).toEqual(expect.arrayContaining(['bring cake', 'there you are'])));
  expect(await texts(amina)).not.toContain('her present');

  // The phone is silent, and only the tablet can answer.
  await soon(async () => expect((await rows(tablet)).map(({ content }) => content)).toContain('in the hall'));
  mara.goOffline();
  const given = vi.spyOn(tablet.device.encryption, 'encryptMessageForDevice');
  const from = { conversationId: group, senderId: mara.userId, senderDeviceId: tablet.deviceId };
  for (const id of [secret, plain, corrected]) await amina.askFor({ ...from, id });
  await soon(() => expect(given.mock.calls.map(([{ content }]) => content).sort()).toEqual(['at eight', 'in the hall']));
  await online(mara);
}, 60_000);

test('nor does a correction tell them what was said meanwhile', async () => {
  await soon(async () => expect(await texts(amina)).toContain('there you are'));
  let id = '';
  await whileOut(async () => {
    await soon(async () => expect((await amina.device.conversations.getParticipant(group, amina.userId))?.status).toBe('left'));
    id = await say('her presnt is a scarf', jonas, tablet);
  });
  await soon(async () => expect((await mara.device.conversations.getParticipant(group, amina.userId))?.status).toBe('active'));
  const opened = vi.spyOn(amina.device.groups.cipher, 'decryptGroupMessage');
  await mara.on(() => mara.service.editMessage(id, 'her present is a scarf'));
  for (const device of [jonas, tablet]) await soon(async () => expect(await texts(device)).toContain('her present is a scarf'));
  // Where everybody could read the message, one text is for all.
  const evening = await say('good evning', tablet, jonas, amina);
  await mara.on(() => mara.service.editMessage(evening, 'good evening'));
  await soon(async () => expect(await texts(amina)).toContain('good evening'));
  const read = await Promise.allSettled(opened.mock.results.map(({ value }) => value));
  const known = read.flatMap((one) => (one.status === 'fulfilled' ? JSON.parse(new TextDecoder().decode(one.value)).content : []));
  expect(known).toEqual(['good evning', 'good evening']);
}, 60_000);

test('whoever comes back to a group sees what was corrected there meanwhile', async () => {
  await soon(async () => expect(await texts(amina)).toContain('there you are'));
  const id = await say('on Mnday', amina);
  await whileOut(async () => {
    await soon(async () => expect((await amina.device.conversations.getParticipant(group, amina.userId))?.status).toBe('left'));
    await mara.on(() => mara.service.editMessage(id, 'on Monday'));
  });
  await soon(async () => expect(await amina.device.messages.getMessage(id)).toMatchObject({ content: 'on Monday', isEdited: true }));
}, 60_000);

test('what somebody read while they were out of a group stays read when they are back', async () => {
  const visit = amina.openConversation(group);
  await say('where is the key?', amina);
  const lastRead = async () => (await amina.device.conversations.getParticipant(group, amina.userId))?.lastReadAt;
  await soon(async () => expect(await lastRead()).toBeTruthy());
  visit();
  await say('under the mat', amina);
  const unread = async () => (await unreadCounts(amina.powerSync, amina.userId).execute()).find(({ id }) => id === group)?.count ?? 0;
  await soon(async () => expect(await unread()).toBeGreaterThan(0));
  await whileOut(async () => {
    await soon(async () => expect((await amina.device.conversations.getParticipant(group, amina.userId))?.status).toBe('left'));
    const close = amina.openConversation(group);
    await soon(async () => expect(await unread()).toBe(0));
    close();
    await soon(async () => expect(await amina.powerSync.getAll('SELECT * FROM ps_crud')).toEqual([]));
  });
  await soon(async () => expect((await amina.device.conversations.getParticipant(group, amina.userId))?.status).toBe('active'));
  expect(await unread()).toBe(0);
}, 60_000);
