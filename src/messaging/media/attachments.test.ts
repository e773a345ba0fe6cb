import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from '@/chat/chat-message';
import type { MessageMedia } from '@/data/schema/messages';
import { pathOfFile } from '@/platform/file-address';
import { fileSystem } from '@/platform/file-system';
import { newId } from '@/platform/ids';
import { settings } from '@/platform/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { request, soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';
import { Attachments } from './attachments';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let chat: string;

beforeEach(() => {
  vi.restoreAllMocks();
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  Object.assign(settings, { serverUrl: server.url, graphqlUrl: `${server.url}/graphql`, mediaUrl: `${server.url}/media` });
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  mara.goOnline();
  jonas.goOnline();
  const people = { type: 'direct', participants: [jonas.userId] };
  chat = (await request(server, 'POST', '/api/conversations', people, mara.store.getState().userToken)).body.id;
  for (const device of [mara, jonas]) {
    await soon(async () => expect(await device.device.conversations.getConversation(chat)).toBeDefined());
    device.openConversation(chat);
  }
});
afterAll(async () => {
  await mara.close();
  await jonas.close();
  await server.close();
});

const words = (length: number) => new TextEncoder().encode('the secret of the lake '.repeat(length)).slice(0, length);

/** A file as the picker hands it over, on Mara's phone. */
const picked = (name: string, content: Uint8Array<ArrayBuffer>, type = 'application/pdf') =>
  mara.on(async () => {
    const path = `${fileSystem.folders.documents}/media/sent/files/${newId()}`;
    const file = await fileSystem.create(path);
    await file.write(content);
    await file.close();
    return { id: newId(), name, type, size: content.length, url: `file://${path}`, status: 'pending' as const, metadata: {} };
  });
const send = (content: string, media: Awaited<ReturnType<typeof picked>>[]) =>
  mara.on(() => mara.service.sendMessage({ conversationId: chat, content, type: 'media', media }));
const find = ({ store }: ChattingDevice, content: string) =>
  soon(() => {
    const message = store.getState().messages[chat]?.find((shown) => shown.content === content);
    expect(message?.media?.length).toBeGreaterThan(0);
    return message as ChatMessage & { media: [MessageMedia, ...MessageMedia[]] };
  });
const read = async (path: string) => readFileSync(pathOfFile(path));

test('what Mara sends arrives whole, and neither the server nor the message on its way tells what it is', async () => {
  const files = [await picked('treasure.pdf', words(200_000)), await picked('empty.txt', words(0), 'text/plain')];
  await send('two files', files);
  const message = await find(jonas, 'two files');
  expect(message.media.map(({ name, size, url }) => [name, size, url])).toEqual([
    ['treasure.pdf', 200_000, ''],
    ['empty.txt', 0, ''],
  ]);

  const attachments = jonas.on(() => new Attachments(jonas.device));
  for (const [at, item] of message.media.entries()) {
    await jonas.on(() => attachments.look(message, item));
    expect(attachments.known.getState().files[item.id]?.availability).toBe('server');
    const address = await jonas.on(() => attachments.download(message, item));
    expect((await read(address ?? '')).equals(await read(files[at]?.url ?? ''))).toBe(true);
  }
  expect((await find(jonas, 'two files')).media[0].url).toMatch(/^file:.*\/documents\/DOC-/);

  const stored = readdirSync(server.filesFolder).map((name) => readFileSync(join(server.filesFolder, name)));
  expect(stored.map(({ length }) => length).sort()).toEqual([16, 200_016]);
  for (const content of stored) expect(content.includes('secret')).toBe(false);
});

test('a changed byte is refused and leaves nothing', async () => {
  await send('damaged', [await picked('a.pdf', words(1000))]);
  const message = await find(jonas, 'damaged');
  const item = message.media[0];
  const e2eeAttachment = { ...(item.metadata?.e2eeAttachment as object), digest: 'x'.repeat(44) };
  const attachments = jonas.on(() => new Attachments(jonas.device));
  const damaged = { ...item, metadata: { ...item.metadata, e2eeAttachment } };
  expect(await jonas.on(() => attachments.download(message, damaged))).toBeUndefined();
  expect(await jonas.on(() => fileSystem.list(fileSystem.folders.temporary))).toEqual([]);
});
