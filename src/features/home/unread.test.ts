/*
 * Runs the unread query against a real test database filled through the repositories. It checks
 * which messages count, that a later reading takes a conversation out of the result, and that the
 * query's plan has no full scan.
 */
import { expect, it } from 'vitest';
import { ConversationRepository } from '@/data/conversation-repository';
import { MessageRepository } from '@/data/message-repository';
import { openDatabase } from '../../../test/open-database';
import { unreadQuery } from './use-unread-counts';

it('what others have written since the last reading is unread, and only that', async () => {
  const { db, powerSync, close } = await openDatabase();
  const conversations = new ConversationRepository(db, powerSync);
  const messages = new MessageRepository(db, powerSync);
  // Minutes after one fixed noon, so that messages and readings compare by their minute alone.
  const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 12, minute)).toISOString();
  const write = (id: string, conversationId: string, senderId: string, minute: number) =>
    messages.upsertMessage({ id, conversationId, senderId, content: id, createdAt: at(minute) });
  // Sorted, because the order of the rows is no part of what is tested.
  const unread = async () => (await unreadQuery(powerSync, 'me').execute()).map((row) => `${row.conversation_id} ${row.count}`).sort();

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
  // In `a`, read up to minute 10, `new` and `newer` count although they share minute 12; `seen` is
  // older, `own` is the person's and `gone` is deleted. The person doesn't take part in `c`.
  expect(await unread()).toEqual(['a 2', 'b 1']);

  await conversations.updateLastRead('a', 'me', at(20));
  // A conversation read to its end has no row at all, not one with 0.
  expect(await unread()).toEqual(['b 1']);

  const { sql, params } = unreadQuery(powerSync, 'me').toSQL();
  const plan = await powerSync.getAll<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`, params);
  // SQLite begins a step with SCAN when it walks a whole table or index, and with SEARCH when it
  // looks rows up.
  expect(plan.map(({ detail }) => detail).filter((detail) => detail.startsWith('SCAN'))).toEqual([]);
  await close();
});
