import { desc } from 'drizzle-orm';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openDatabase } from '../../../test/open-database';
import { MessageRepository } from '../messages/message-repository';
import { messageRows } from '../messages/message-rows';
import { conversations } from '../schema/conversations';
import { conversationListQuery, LISTED_MEMBERS } from './conversation-list';

let device: Awaited<ReturnType<typeof openDatabase>>;
beforeAll(async () => {
  device = await openDatabase();
});
afterAll(() => device.close());

const omitNull = (row: object) => Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null));

/** Rows as the sync stream writes them. */
const stream = (table: string, id: string, row: object) =>
  device.powerSync.execute(`INSERT OR REPLACE INTO ps_data__${table}(id, data) VALUES (?, ?)`, [id, JSON.stringify(row)]);

it('reads what the query layer reads, and keeps every conversation without a change', async () => {
  const messages = new MessageRepository(device.db, device.powerSync);
  const written = { m1: '2026-01-02', m2: '2026-01-01' };
  await messages.upsertMany(
    Object.entries(written).map(([id, createdAt]) => ({
      id,
      createdAt,
      conversationId: 'a',
      senderId: 'bo',
      content: id,
      metadata: { id },
    })),
  );
  await messages.addMediaToMessage('m1', 'a', [{ name: 'cat.jpg', type: 'image/jpeg', size: 7 }]);
  await messages.createReadReceipt({ messageId: 'm1', userId: 'me', readAt: new Date(), conversationId: 'a' });
  await stream('conversations', 'a', { type: 'group', name: 'Hike', is_private: 1, last_message_id: 'm1', updated_at: '2026-01-02' });
  for (const id of ['b', 'c']) await stream('conversations', id, { type: 'direct', can_send_messages: true, updated_at: '2026-01-03' });
  await stream('conversation_participants', 'p1', { conversation_id: 'a', user_id: 'bo', is_muted: 0, status: 'active' });
  await stream('conversation_participants', 'p2', { conversation_id: 'b', user_id: 'eve', status: 'left' });
  for (const id of ['a', 'b'])
    await stream('conversation_participants', `me-${id}`, { conversation_id: id, user_id: 'me', status: 'active' });
  await stream('contacts', 'k', { owner_user_id: 'me', contact_user_id: 'bo', alias: 'Bo' });

  const query = conversationListQuery(device.powerSync, 'me');
  const byQueryLayer = async () => {
    const found = await device.db.query.conversations.findMany({
      orderBy: [desc(conversations.updatedAt), desc(conversations.id)],
      with: { participants: { with: { contact: true } }, lastMessage: { with: { readReceipts: true, media: true } } },
    });
    // It finds null where there is nothing in a message's lists, flags and counts.
    const filled = (message: object) => ({ ...message, ...messageRows.complete(omitNull(message)) });
    return found.map((row) => ({ ...row, lastMessage: row.lastMessage && filled(row.lastMessage) }));
  };
  const stopFollowing = query.follow?.();
  const asked = vi.spyOn(device.powerSync, 'get');
  const before = await query.execute();
  expect(before).toEqual(await byQueryLayer());
  await messages.updateMessageStatus('m1', 'read');
  asked.mockClear();
  await query.execute();
  // A message changes nobody: the people aren't read again.
  expect(asked).toHaveBeenCalledTimes(1);
  expect(before.map(({ id }) => id)).toEqual(['c', 'b', 'a']);

  await stream('contacts', 'k', { owner_user_id: 'me', contact_user_id: 'bo', alias: 'Boris' });
  const after = await query.execute();
  expect(after).toEqual(await byQueryLayer());
  expect(after.map((conversation, n) => conversation === before[n])).toEqual([true, true, false]);
  stopFollowing?.();

  // The row of the conversation may still name the one before.
  await messages.upsertMessage({
    id: 'm3',
    conversationId: 'a',
    senderId: 'bo',
    content: 'just come',
    createdAt: '2099-01-01T00:00:00.000Z',
  });
  expect((await query.execute()).at(-1)?.lastMessage).toMatchObject({ id: 'm3', content: 'just come' });
  const tables = await device.powerSync.resolveTables(query.toSQL().sql, []);
  expect(tables).toHaveLength(6);
});

it('has the person among the members of a group that are too many for a list, and says that all have read only where it knows', async () => {
  await stream('conversations', 'crowd', { type: 'group', name: 'Crowd', last_message_id: 'crowded', updated_at: '2026-01-01' });
  await stream('conversations', 'nameless', { type: 'group', updated_at: '2026-01-01' });
  const join = (chat: string, user: string) =>
    stream('conversation_participants', `${chat}-${user}`, { conversation_id: chat, user_id: user, status: 'active', joined_at: '2026' });
  for (let n = 0; n < LISTED_MEMBERS + 5; n++) for (const chat of ['crowd', 'nameless']) await join(chat, `u${n}`);
  for (const chat of ['crowd', 'nameless']) await join(chat, 'me');
  const messages = new MessageRepository(device.db, device.powerSync);
  await messages.upsertMessage({ id: 'crowded', conversationId: 'crowd', senderId: 'me', content: 'all?' });
  const readers = Array.from({ length: LISTED_MEMBERS }, (_, n) => `u${n}`);
  await messages.createBulkReadReceipts(
    readers.map((userId) => ({ messageId: 'crowded', conversationId: 'crowd', userId, userName: '', readAt: new Date() })),
  );
  const found = await conversationListQuery(device.powerSync, 'me').execute();
  const [crowd, nameless] = ['crowd', 'nameless'].map((id) => found.find((conversation) => conversation.id === id));
  expect(crowd?.participants).toHaveLength(LISTED_MEMBERS + 1);
  expect(crowd?.participants.some(({ userId }) => userId === 'me')).toBe(true);
  expect(crowd?.lastMessage?.readReceipts).toHaveLength(1);
  expect(nameless?.participants).toHaveLength(LISTED_MEMBERS + 6);
});

it('no row takes the others along, whatever its id or its text holds', async () => {
  const before = await conversationListQuery(device.powerSync, 'me').execute();
  const signs = 'x\u001ey\u001fz"\\';
  await stream('conversations', 'named', { type: 'group', name: signs, updated_at: '2026-01-04' });
  for (const id of [signs, 'x'.repeat(129)]) await stream('conversations', id, { type: 'group', updated_at: '2026-01-05' });
  await device.powerSync.execute('INSERT INTO ps_data__conversations(id, data) VALUES (?, ?)', ['broken', '{"name": "\u001e"}']);
  const after = await conversationListQuery(device.powerSync, 'me').execute();
  expect(after.map(({ id }) => id)).toEqual(['named', ...before.map(({ id }) => id)]);
  expect(after[0]?.name).toBe(signs);
});
