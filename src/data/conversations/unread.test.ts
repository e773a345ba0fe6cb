import { expect, it } from 'vitest';
import { openDatabase } from '../../../test/open-database';
import { MessageRepository } from '../messages/message-repository';
import { MissingMessageStore } from '../messages/missing-message-store';
import { ConversationRepository } from './conversation-repository';
import { findUnread, setReadUntil, unreadCounts } from './unread';

it('what others have written since the last reading is unread, and only that', async () => {
  const { db, powerSync, close } = await openDatabase();
  const conversations = new ConversationRepository(db, powerSync);
  const messages = new MessageRepository(db, powerSync);
  const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 12, minute)).toISOString();
  const write = (id: string, conversationId: string, senderId: string, minute: number) =>
    messages.upsertMessage({ id, conversationId, senderId, content: id, createdAt: at(minute) });
  const counts = async () => (await unreadCounts(powerSync, 'me').execute()).map(({ id, count }) => `${id} ${count}`).sort();

  await conversations.addParticipant({ conversationId: 'a', userId: 'me', lastReadAt: at(10) });
  await conversations.addParticipant({ conversationId: 'a', userId: 'bo' });
  await conversations.addParticipant({ conversationId: 'b', userId: 'me', lastReadAt: at(0) });
  await write('seen', 'a', 'bo', 5);
  await write('own', 'a', 'me', 11);
  await write('new', 'a', 'bo', 12);
  await write('newer', 'a', 'bo', 12);
  await write('gone', 'a', 'bo', 13);
  await write('other', 'b', 'ada', 1);
  await write('stranger’s', 'c', 'ada', 1);
  await messages.softDeleteMessage('gone');
  expect(await counts()).toEqual(['a 2', 'b 1']);
  expect(await findUnread(powerSync, 'me', 'a')).toEqual({ firstId: 'new', last: { id: 'newer', createdAt: at(12) } });

  await setReadUntil(powerSync, 'me', 'a', at(12));
  await setReadUntil(powerSync, 'me', 'a', at(1));
  expect([await counts(), await findUnread(powerSync, 'me', 'a')]).toEqual([['b 1'], undefined]);

  // One that can be opened only after the person has read on is new to them, wherever it stands.
  const missing = { kind: 'group', conversationId: 'a', senderId: 'bo', senderDeviceId: 'phone', createdAt: at(3) } as const;
  await new MissingMessageStore({ db, powerSync }).keep([{ id: 'late', ...missing, refusedBy: [], tries: 0, askAt: null }]);
  await setReadUntil(powerSync, 'me', 'a', at(12));
  await write('late', 'a', 'bo', 3);
  expect([await counts(), await findUnread(powerSync, 'me', 'a')]).toEqual([
    ['a 1', 'b 1'],
    { firstId: 'late', last: { id: 'late', createdAt: at(3) } },
  ]);
  await setReadUntil(powerSync, 'me', 'a', at(3));
  expect(await counts()).toEqual(['b 1']);

  // What has come and can't be opened yet has its sign in the list, until the person has looked in vain.
  const awaited = { ...missing, refusedBy: [], tries: 0, askAt: 1, createdAt: at(20) };
  await new MissingMessageStore({ db, powerSync }).keep([
    { id: 'sealed', ...awaited },
    { id: 'sealed own', ...awaited, senderId: 'me' },
    { id: 'lost', ...awaited, askAt: null },
    { id: 'first', ...awaited, conversationId: 'b' },
  ]);
  expect(await counts()).toEqual(['a 1', 'b 2']);
  await setReadUntil(powerSync, 'me', 'a', '');
  expect(await counts()).toEqual(['b 2']);
  for (const [id, chat] of [
    ['sealed', 'a'],
    ['first', 'b'],
  ] as const)
    await write(id, chat, 'bo', 20);
  expect(await counts()).toEqual(['a 1', 'b 2']);

  const { sql, params } = unreadCounts(powerSync, 'me').toSQL();
  const plan = (await powerSync.getAll<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`, params)).map(({ detail }) => detail);
  // Ten thousand unread messages are counted without a look at their rows, or other reads would have to wait.
  expect(plan.filter((detail) => detail.includes('local__messages'))).toEqual([
    expect.stringContaining('COVERING INDEX'),
    expect.stringContaining('(id=?)'),
    expect.stringContaining('(id=?)'),
  ]);
  expect(plan.filter((detail) => detail.startsWith('SCAN'))).toEqual([]);
  await close();
});
