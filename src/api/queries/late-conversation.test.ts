/*
 * Runs two devices against a server started for the test and cuts only their sync stream, while
 * requests still get through. A new group must then become usable on both devices without the
 * stream. Once the stream is back, the service's rows have to replace those stored ahead, and
 * nothing of them may be left to upload.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';
import { createConversation } from '../requests/conversations-api';
import { updateConversationParticipantStatus } from '../requests/participants-api';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;

beforeEach(() => {
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
beforeAll(async () => {
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  [mara, jonas] = [
    await chattingDevice(server, 'mara@mivra.example', 'mara-phone'),
    await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone'),
  ];
  // Both must be connected before the test starts, as it relies on messages arriving while sync is
  // cut.
  for (const one of [mara, jonas]) {
    one.goOnline();
    await soon(() => expect(one.connection.getState().isConnected).toBe(true));
  }
});
afterAll(async () => {
  for (const device of [mara, jonas]) await device.close();
  await server.close();
});

test('while only the sync service is out of reach a new group is with all who write and read there, and its rows give way to the service’s', async () => {
  for (const { sync } of [mara, jonas]) await sync.disconnect();
  const begin = () => mara.on(() => createConversation({ type: 'group', name: 'Choir', participants: [jonas.userId] }));
  // The awaits run one after the other and make two groups: one stays as it is, the other is left
  // by one member later.
  const [kept, ended] = [await begin(), await begin()];
  const has = ({ device }: ChattingDevice, id: string) => device.conversations.getConversation(id);
  for (const { id } of [kept, ended]) {
    await mara.say(id, 'welcome');
    // The rows can't have come over the stream here. The request for a late conversation waits 3
    // seconds first, which is part of why the test has a long time limit.
    for (const one of [mara, jonas])
      await soon(async () => {
        expect(await has(one, id)).toMatchObject({
          name: 'Choir',
          isEncrypted: true,
          participants: [{ status: 'active' }, { status: 'active' }],
        });
        expect((await one.device.messages.getMessagesByConversation(id)).map(({ content }) => content)).toEqual(['welcome']);
      });
  }
  // The status is changed by the id of the participant's row, not by the person's id, so the row
  // is looked up on the device.
  const place = (await has(jonas, ended.id))?.participants.find(({ userId }) => userId === jonas.userId);
  await mara.on(() => updateConversationParticipantStatus(place?.id ?? '', 'left'));
  for (const one of [mara, jonas]) await one.on(() => one.sync.connectToLocal());
  // The device still held "active" from the row stored ahead, so "left" shows that the stream's
  // row took its place.
  await soon(async () => expect(await jonas.device.conversations.getParticipant(ended.id, jonas.userId)).toMatchObject({ status: 'left' }));
  for (const one of [mara, jonas]) expect(await has(one, kept.id)).toMatchObject({ name: 'Choir', participants: [{}, {}] });
  // The table ps_crud is PowerSync's upload queue. An entry would mean that rows stored ahead were
  // taken for the person's own changes and sent back to the server.
  expect(await mara.powerSync.getAll('SELECT * FROM ps_crud')).toEqual([]);
}, 60_000);
