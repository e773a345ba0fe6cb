import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createConversation, getConversation } from '@/api/conversations-api';
import { addParticipants, updateConversationParticipantStatus } from '@/api/participants-api';
import { settings } from '@/platform/settings';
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
  server = await startServer({ openAfterMs: 30, syncHeartbeatMs: 100 });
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
const remove = async (device: ChattingDevice, by = mara) => {
  const place = await placeOf(device);
  await by.on(() => updateConversationParticipantStatus(place, 'left'));
};
const add = (device: ChattingDevice) => mara.on(() => addParticipants(group, [device.userId]));

test('a group from its first message to somebody’s return', async () => {
  const [all, two] = [
    [mara, jonas, amina],
    [mara, jonas],
  ];
  group = (await mara.on(() => createConversation({ type: 'group', name: 'Choir', participants: [jonas.userId] }))).id;
  await mara.say(group, 'welcome');
  await jonas.say(group, 'hello');
  await haveRead({ welcome: two, hello: two });

  await add(amina);
  await mara.say(group, 'this is Amina');
  await amina.say(group, 'good evening');
  const upToNow = { welcome: two, hello: two, 'this is Amina': all, 'good evening': all };
  await haveRead(upToNow);

  // While she is away she is removed. What was written before that is hers, what comes after is not.
  amina.goOffline();
  await jonas.say(group, 'see you tomorrow');
  await remove(amina);
  await jonas.say(group, 'about her present');
  await goOnline(amina);
  const later = { ...upToNow, 'see you tomorrow': all, 'about her present': two };
  await haveRead(later);
}, 30_000);
