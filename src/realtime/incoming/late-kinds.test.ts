/*
 * Lets one device send two polls to another that doesn't know the kind, and follows the rows from
 * unknown to readable. One poll is corrected and the other deleted while both are still unknown;
 * then the kind is added and the stored messages are read again. Server, devices and chat are set
 * up once and shared, and the steps build on each other, so their order matters.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { data } from '@/chat/clean-values';
import { MESSAGE_KINDS } from '@/chat/message-kinds';
import { getMessagePreviewText } from '@/chat/message-preview';
import { createEncryptedEditPayload } from '@/crypto/payload-codec';
import type { Message } from '@/data/schema/messages';
import { clock } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { request } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';
import { followKnownKinds } from './late-kinds';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let chat: string;

beforeAll(async () => {
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  server = await startServer({ syncHeartbeatMs: 100 });
  Object.assign(settings, { serverUrl: server.url, gifUrl: 'https://gifs.example' });
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  const { userToken } = mara.store.getState();
  chat = (await request(server, 'POST', '/api/conversations', { type: 'direct', participants: [jonas.userId] }, userToken)).body.id;
  for (const device of [mara, jonas]) device.goOnline();
  for (const device of [mara, jonas]) await vi.waitFor(() => expect(device.connection.getState().isConnected).toBe(true), 5000);
  for (const device of [mara, jonas]) device.openConversation(chat);
});
afterAll(async () => {
  for (const device of [mara, jonas]) await device.close();
  await server.close();
});

const media = [{ id: 'gif', name: 'cat.gif', type: 'image/gif', size: 1, url: 'https://gifs.example/cat.gif', metadata: { isGif: true } }];
/** Mara has a version with polls. */
const ask = (content: string) => mara.write(chat, jonas.userId, content, { type: 'poll', details: { choices: ['yes', 'no'] }, media });

test('a kind that only a later version knows waits for it, corrected or deleted meanwhile', async () => {
  const [poll, gone] = [await ask('Sunday?'), await ask('Or never?')];
  const early = await vi.waitFor(async () => {
    const row = await jonas.device.messages.getMessage(gone.id);
    expect(row).toBeDefined();
    return row as Message;
  }, 5000);
  // The row exists but holds no content or media, so the preview has to fall back on a hint.
  expect(early).toMatchObject({ type: 'unknown', content: null, media: [], links: [] });
  expect(getMessagePreviewText(early)).toBe('Update Mivra to see this message');
  // What has come is on the screen a moment later.
  const drawn = () => jonas.store.getState().messages[chat]?.filter(({ id }) => id === poll.id || id === gone.id);
  await vi.waitFor(() => expect(drawn()?.map(getMessagePreviewText)).toEqual(Array(2).fill('Update Mivra to see this message')), 5000);
  // Deleted straight in the receiver's storage, while the kind is still unknown there.
  await jonas.stored.softDeleteMessage(gone.id, true);

  const row = await mara.device.messages.getMessage(poll.id);
  const change = { content: 'Monday?', editedAt: clock.iso() };
  const edit = await mara.on(() => createEncryptedEditPayload(mara.device.encryption, row as Message, jonas.userId, change));
  // An edit is refused unless senderId and the conversation match the stored message, so both have
  // to be the real ones here.
  const update = {
    ...edit,
    action: 'edit',
    messageId: poll.id,
    senderId: mara.userId,
    senderDeviceId: mara.deviceId,
    editedAt: change.editedAt,
  };
  await jonas.on(() => jonas.listener.incoming.update(update, chat));
  // The correction is noted as an edit, yet its text stays out of the content until the kind is
  // known.
  expect(await jonas.device.messages.getMessage(poll.id)).toMatchObject({ content: null, isEdited: true, links: [] });

  // The next version comes, and fills its screen from the rows.
  const rows = await jonas.device.messages.getMessagesByConversation(chat);
  jonas.store.getState().setMessages(chat, () => rows);
  // Changed in place and before followKnownKinds runs, because that compares the names of the
  // known kinds with those it noted last and returns early if they are equal.
  Object.assign(MESSAGE_KINDS, { poll: { ...MESSAGE_KINDS.text, fields: { details: data } } });
  // The first look starts at once but isn't awaited, so its result has to be polled for.
  const stop = jonas.on(() => followKnownKinds(jonas.device));
  await vi.waitFor(async () => expect(await jonas.device.messages.getMessage(poll.id)).toMatchObject({ type: 'poll' }), 5000);
  // Ends only the listening for a reinitialized database; a look under way goes on.
  stop();
  const shown = () => jonas.store.getState().messages[chat]?.find(({ id }) => id === poll.id);
  // The row is stored before the change is shown, so the screen needs a wait of its own. The text
  // is the corrected one, while choices and media come from the first message.
  await vi.waitFor(() =>
    expect(shown()).toMatchObject({ content: 'Monday?', details: { choices: ['yes', 'no'] }, media: [{ name: 'cat.gif' }] }),
  );
  // Learning the kind must not bring back what was deleted before.
  expect(await jonas.device.messages.getMessage(gone.id)).toMatchObject({ content: null, details: null, media: [] });
});
