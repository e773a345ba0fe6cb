/*
 * Plays out reading between two devices and a running server: Mara mostly writes, Jonas reads, and
 * the checks compare his badge with the receipts on her copy. Server, people and conversation are
 * shared by the tests, which run in order, so messages left unread by one would upset the count
 * that `say` waits for in the next. What has to travel is awaited with `soon`; a bare expect is
 * for what must hold already or must not have happened.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { createConversation } from '@/api/requests/conversations-api';
import { unreadCounts } from '@/data/conversations/unread';
import type { Message } from '@/data/schema/messages';
import { appState } from '@/platform/app/app-state.node';
import { attendance } from '@/platform/app/attendance';
import { wait } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../../server/start';
import { soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
let chat: string;

beforeAll(async () => {
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  chat = (await mara.on(() => createConversation({ type: 'direct', participants: [jonas.userId] }))).id;
  for (const device of [mara, jonas]) device.goOnline();
  // The conversation is made by a request and has to reach each device's own data before it is
  // opened or written in.
  for (const { device } of [mara, jonas]) await soon(async () => expect(await device.conversations.getConversation(chat)).toBeDefined());
  // Stays open on her side through all the tests, as `marksOf` reads the messages in her store.
  mara.openConversation(chat);
});
afterAll(async () => {
  for (const device of [mara, jonas]) await device.close();
  await server.close();
});

/**
 * No row means that nothing is unread.
 */
const count = async () => (await unreadCounts(jonas.powerSync, jonas.userId).execute())[0]?.count ?? 0;
/**
 * Undefined while Mara has no such message, so a 0 also proves that it is there. The first match
 * counts, which is why the tests use each text once.
 */
const marksOf = (text: string) => mara.store.getState().messages[chat]?.find(({ content }) => content === text)?.readReceipts?.length;
/** Jonas has the text, and his badge counts so many. */
async function say(text: string, unread: number) {
  await mara.say(chat, text);
  await soon(async () => expect(await count()).toBe(unread));
}
/** Jonas opens the conversation. Gives the text above which the marker stands, and the function by which he leaves. */
async function look() {
  // Waits for the marker, so something must be unread beforehand or it never resolves. The
  // promise's function runs at once, which sets `leave` before anybody can get it.
  let leave = () => {};
  const first = await new Promise<string>((onFirstUnread) => {
    leave = jonas.openConversation(chat, { scrollOffset: () => 0, onFirstUnread, defer: (change) => change() });
  });
  return { leave, above: (await jonas.device.messages.getMessage(first))?.content };
}

test('a message is read when its reader has it before them, and not while their device is busy with something else', async () => {
  await say('one', 1);
  // He answers from elsewhere: his device joins the conversation for that, and shows nothing of it.
  await jonas.say(chat, 'forwarded');
  await say('two', 2);
  expect([marksOf('one'), marksOf('two')]).toEqual([0, 0]);

  const visit = await look();
  // His own message in between has not counted as reading, or the marker would stand above "two".
  expect(visit.above).toBe('one');
  await soon(async () => expect([await count(), marksOf('one'), marksOf('two')]).toEqual([0, 1, 1]));
  await mara.say(chat, 'while he looks');
  await soon(() => expect(marksOf('while he looks')).toBe(1));

  appState.becomes('background');
  await mara.say(chat, 'while he is in another app');
  // Once the text is in his own data, the 0 below means received but unread, not merely still on
  // its way.
  await soon(async () => expect((await jonas.device.messages.getMessagesByConversation(chat, 1))[0]?.content).toContain('another app'));
  expect(marksOf('while he is in another app')).toBe(0);
  appState.becomes('active');
  await soon(() => expect(marksOf('while he is in another app')).toBe(1));
  visit.leave();
  await soon(async () => expect(await count()).toBe(0));
});

test('who was away while others read sees so when they are back', async () => {
  await say('read this when you can', 1);
  // She is gone before he looks, so the receipt can't reach her live and has to be caught up on
  // after her return.
  mara.goOffline();
  const visit = await look();
  await soon(async () => expect(await count()).toBe(0));
  visit.leave();
  mara.goOnline();
  await soon(() => expect(marksOf('read this when you can')).toBe(1));
});

test('what is read in a tunnel is told at its end', async () => {
  await say('three', 1);
  jonas.goOffline();
  const visit = await look();
  expect(visit.above).toBe('three');
  visit.leave();
  // His badge clears from his own data without a server, while her copy shows no receipt until he
  // is back.
  await soon(async () => expect(await count()).toBe(0));
  expect(marksOf('three')).toBe(0);
  jonas.goOnline();
  await soon(() => expect(marksOf('three')).toBe(1));
});

test('where a link has opened the conversation nobody has read it until somebody is there', async () => {
  // Listeners are gathered instead of served, so that the test decides when he arrives.
  const arrive: (() => void)[] = [];
  const here = vi.spyOn(attendance, 'isHere').mockReturnValue(false);
  const hear = vi.spyOn(attendance, 'onArrival').mockImplementation((listener) => {
    arrive.push(listener);
    return () => {};
  });
  onTestFinished(() => void [here, hear].map((spy) => spy.mockRestore()));
  // Reading begins to listen for arrivals when it follows a connection, so he needs a new one for
  // its listener to land in the array.
  jonas.goOffline();
  await soon(() => expect(jonas.connection.getState().isConnected).toBe(false));
  jonas.goOnline();
  await soon(() => expect(arrive).toHaveLength(1));
  await say('whose page is this', 1);
  const visit = await look();
  expect(visit.above).toBe('whose page is this');
  // Nothing announces that a message was not read, so a second passes before the check.
  await wait(1000);
  expect([await count(), marksOf('whose page is this')]).toEqual([1, 0]);
  // Has to turn true before the listeners run, as they ask for it again.
  here.mockReturnValue(true);
  for (const listener of arrive) listener();
  await soon(async () => expect([await count(), marksOf('whose page is this')]).toEqual([0, 1]));
  visit.leave();
});

test('who scrolls back or leaves at once has still read what they had before them', async () => {
  const { conversations } = jonas.listener;
  const view = { scrollOffset: () => 0, onFirstUnread: () => {}, defer: (change: () => void) => change() };
  const [earlier] = await jonas.device.messages.getMessagesByConversation(chat, 1);
  // Taken before the spy is set, or the mock would call itself without end.
  const { getOptional } = jonas.powerSync;
  // With 200 ms more for such queries, he scrolls back or leaves while the first unread message is
  // still being looked for.
  const slow = vi.spyOn(jonas.powerSync, 'getOptional').mockImplementation(async (...query) => {
    await wait(200);
    return getOptional.apply(jonas.powerSync, query) as never;
  });
  onTestFinished(() => slow.mockRestore());
  for (const turn of ['scrolls back', 'leaves']) {
    await say(turn, 1);
    const [newest] = await jonas.device.messages.getMessagesByConversation(chat, 1);
    const ends = [conversations.open(chat, view), conversations.lookAt(chat)];
    conversations.saw(chat, newest as Message);
    // Of the messages looked at the newest is kept, so the earlier one must not undo it. In the
    // other turn nothing is awaited, and both views end during the search.
    if (turn === 'scrolls back') {
      conversations.saw(chat, earlier as Message);
      await soon(() => expect(marksOf(turn)).toBe(1));
    }
    for (const end of ends.reverse()) end();
    await soon(async () => expect([await count(), marksOf(turn)]).toEqual([0, 1]));
  }
});

test('the marker stands above the first message of an absence, however late the others come in', async () => {
  await say('four', 1);
  jonas.goOffline();
  await mara.say(chat, 'five');
  // Gathers each report of a marker, so one that moved to "five" would show as a second entry.
  const above: string[] = [];
  const view = { scrollOffset: () => 0, onFirstUnread: (id: string) => void above.push(id), defer: (change: () => void) => change() };
  onTestFinished(jonas.openConversation(chat, view));
  const texts = async () => Promise.all(above.map(async (id) => (await jonas.device.messages.getMessage(id))?.content));
  await soon(async () => expect(await texts()).toEqual(['four']));
  jonas.goOnline();
  await soon(() => expect(marksOf('five')).toBe(1));
  expect(await texts()).toEqual(['four']);

  // Marks are cleared when a connection ends, so this absence gets a marker of its own though the
  // conversation was never closed.
  jonas.goOffline();
  await mara.say(chat, 'six');
  // The server hears that he has seen it before his own device has looked for the place.
  const { getOptional } = jonas.powerSync;
  vi.spyOn(jonas.powerSync, 'getOptional').mockImplementation(async (...query) => {
    await wait(200);
    return getOptional.apply(jonas.powerSync, query) as never;
  });
  jonas.goOnline();
  await soon(async () => expect(await texts()).toEqual(['four', 'six']));
});

test('what is read over a connection that has outlived its token is told over the next', async () => {
  await say('good morning', 1);
  const { leave } = await look();
  // Shows that receipts get through before the tokens expire, so the second one tests the time
  // after that alone.
  await soon(() => expect(marksOf('good morning')).toBe(1));
  server.controls.expireTokens();
  await mara.say(chat, 'an hour later');
  await soon(() => expect(marksOf('an hour later')).toBe(1));
  leave();
});
