import { afterAll, beforeAll, expect, it } from 'vitest';
import { clock, wait } from '@/platform/basics/clock';
import { openDatabase } from '../../../test/open-database';
import { conversationListQuery } from '../conversations/conversation-list';
import { takeInCopy, writeCopy } from '../database-copy';
import { hiddenChats, hideChat, removeHidden } from './cleared-chats';
import type { HistoryRecord } from './history';
import { MessageRepository } from './message-repository';
import { MissingMessageStore } from './missing-message-store';

let device: Awaited<ReturnType<typeof openDatabase>>;
beforeAll(async () => {
  device = await openDatabase();
});
afterAll(() => device.close());

it('nothing of a cleared chat is found while its messages are removed, and what comes meanwhile stays, however old it is', async () => {
  const { db, powerSync } = device;
  const messages = new MessageRepository(db, powerSync);
  await messages.setupSearch();
  const at = (day: number) => `2026-01-0${day}T00:00:00.000Z`;
  const write = (id: string, day: number, conversationId = 'chat') =>
    messages.upsertMessage({ id, conversationId, senderId: 'bo', content: `ferry ${id}`, createdAt: at(day), isPinned: true });
  for (const [id, day] of [
    ['b', 3],
    ['a', 2],
  ] as const)
    await write(id, day);
  await messages.addMediaToMessage('a', 'chat', [{ name: 'cat.jpg', type: 'image/jpeg', size: 7 }]);
  await write('elsewhere', 2, 'other');
  await powerSync.execute('INSERT INTO ps_data__conversations(id, data) VALUES (?, ?)', ['chat', '{"type":"group","last_message_id":"b"}']);

  const found = async () => {
    const [list] = await conversationListQuery(powerSync, 'me').execute();
    const ids = [messages.getMessagesByConversation('chat'), messages.searchMessages('ferry', 'chat'), messages.getPinnedMessages('chat')];
    const media = await messages.getMediaByConversation('chat');
    return [...(await Promise.all(ids)).map((rows) => rows.map(({ id }) => id)), list?.lastMessage?.id, media.length];
  };
  expect((await found()).slice(3)).toEqual(['b', 1]);
  const missing = new MissingMessageStore(device);
  const row = { kind: 'direct' as const, conversationId: 'chat', senderId: 'bo', senderDeviceId: '', refusedBy: [] as string[], tries: 3 };
  await missing.keep([
    { ...row, id: 'lost', createdAt: at(2), askAt: null },
    { ...row, id: 'awaited', createdAt: at(2), askAt: 7 },
  ]);
  expect(await hideChat(powerSync, 'chat')).toBe(true);
  expect(await found()).toEqual([[], [], [], undefined, 0]);
  expect((await missing.toTell('chat')).map(({ id }) => id)).toEqual(['awaited']);
  expect(await hiddenChats(powerSync)).toEqual(['chat']);

  await removeHidden(powerSync, 'chat', async (ids) => {
    await messages.hardDeleteMessages(ids);
    // Sent before the chat was cleared, and only here now.
    if (ids.includes('a')) await write('late', 1);
  });
  expect((await found()).slice(0, 4)).toEqual([['late'], ['late'], ['late'], 'late']);
  expect(await hiddenChats(powerSync)).toEqual([]);
  expect(await hideChat(powerSync, 'unknown')).toBe(false);
  expect(await messages.getMessagesByConversation('other')).toHaveLength(1);
  // A copy that comes later isn't taken for new.
  expect(await write('a', 2)).toBeUndefined();
});

it('what the end of the app has kept from being removed goes with the next start, and stays hidden until then', async () => {
  const { db, powerSync } = device;
  const messages = new MessageRepository(db, powerSync);
  for (const id of ['first', 'last'])
    await messages.upsertMessage({ id, conversationId: 'broken off', senderId: 'bo', content: id, createdAt: clock.iso() });
  await hideChat(powerSync, 'broken off');
  const ending = removeHidden(powerSync, 'broken off', async (ids) => {
    if (ids.includes('last')) throw new Error('The app has ended');
    await messages.hardDeleteMessages(ids);
  });
  await expect(ending).rejects.toThrow('The app has ended');
  expect(await messages.getMessagesByConversation('broken off')).toEqual([]);
  await removeHidden(powerSync, 'broken off', (ids) => messages.hardDeleteMessages(ids));
  expect(await hiddenChats(powerSync)).toEqual([]);
  expect(await messages.getMessagesByConversation('broken off')).toEqual([]);
});

it('a copy that is taken in while a chat is cleared brings all of it back', async () => {
  const { db, powerSync } = device;
  const messages = new MessageRepository(db, powerSync);
  const ids = ['x', 'y', 'z'];
  await messages.upsertMany(ids.map((id) => ({ id, conversationId: 'regretted', senderId: 'bo', content: id })));
  const [{ file }] = (await powerSync.getAll('PRAGMA database_list')) as [{ file: string }];
  await writeCopy(powerSync, `${file}-copy`, 'me');
  await hideChat(powerSync, 'regretted');
  const cleared = removeHidden(powerSync, 'regretted', async (part) => {
    await wait(300);
    await messages.hardDeleteMessages(part);
  });
  await takeInCopy(powerSync, `${file}-copy`, { userId: 'me', clean: (record) => record as HistoryRecord });
  await cleared;
  expect((await messages.getMessagesByConversation('regretted')).map(({ id }) => id).sort()).toEqual(ids);
});
