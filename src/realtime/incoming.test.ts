/*
 * Sends a message through a running server from one person to another who has two devices, and
 * checks what each of those devices has stored. The server, the devices and the conversation are
 * set up once and shared by the whole file.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { settings } from '@/platform/settings';
import { type RunningServer, startServer } from '../../server/start';
import { request } from '../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../test/chatting-device';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let tablet: ChattingDevice;
let chat: string;

beforeAll(async () => {
  server = await startServer({ openAfterMs: 30, syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  tablet = await chattingDevice(server, 'jonas@mivra.example', 'jonas-tablet');
  const { userToken } = mara.store.getState();
  // Mara's token makes her the creator, so only jonas has to be named as a participant.
  chat = (await request(server, 'POST', '/api/conversations', { type: 'direct', participants: [jonas.userId] }, userToken)).body.id;
  for (const device of [mara, jonas, tablet]) device.goOnline();
  for (const device of [mara, jonas, tablet]) await vi.waitFor(() => expect(device.connection.getState().isConnected).toBe(true), 5000);
}, 30_000);
afterAll(async () => {
  for (const device of [mara, jonas, tablet]) await device.close();
  await server.close();
});

const texts = async ({ device }: ChattingDevice) =>
  (await device.messages.getMessagesByConversation(chat, 1000)).reverse().map(({ content }) => content);

test('first', async () => {
  // The tablet is left out on purpose of the code path for open conversations: it must get the
  // message without having opened the chat.
  mara.openConversation(chat);
  jonas.openConversation(chat);
  await mara.write(chat, jonas.userId, 'hello');
  await vi.waitFor(async () => expect(await texts(jonas)).toEqual(['hello']));
  await vi.waitFor(async () => expect(await texts(tablet)).toEqual(['hello']));
});
