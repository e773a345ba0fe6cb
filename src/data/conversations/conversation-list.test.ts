import { desc } from 'drizzle-orm';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openDatabase } from '../../../test/open-database';
import { emptyDatabase } from '../empty-database';
import { hideChat } from '../messages/cleared-chats';
import { MessageRepository } from '../messages/message-repository';
import { messageRows } from '../messages/message-rows';
import { conversations } from '../schema/conversations';
import { conversationListQuery, LISTED_MEMBERS } from './conversation-list';
import { everyConversation } from './every-conversation';
import { unreadCounts } from './unread';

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
  const before = await query.execute();
  expect(before).toEqual(await byQueryLayer());
  await messages.updateMessageStatus('m1', 'read');
  expect(before.map(({ id }) => id)).toEqual(['c', 'b', 'a']);

  await stream('contacts', 'k', { owner_user_id: 'me', contact_user_id: 'bo', alias: 'Boris' });
  const after = await query.execute();
  expect(after).toEqual(await byQueryLayer());
  expect(after.map((conversation, n) => conversation === before[n])).toEqual([true, true, false]);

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

it('reads again only what has changed, whoever changes it, and misses nothing', async () => {
  const { powerSync, db } = device;
  const messages = new MessageRepository(db, powerSync);
  const write = (id: string, conversationId: string) => messages.upsertMessage({ id, conversationId, senderId: 'ann', content: id });
  for (const id of ['r', 's', 't']) {
    await stream('conversations', id, { type: 'group', name: id, updated_at: '2026-02-01' });
    for (const user of ['me', 'ann']) await stream('conversation_participants', `${id}-${user}`, { conversation_id: id, user_id: user });
    await write(`first in ${id}`, id);
  }
  const list = conversationListQuery(powerSync, 'me');
  const unread = unreadCounts(powerSync, 'me');
  const byId = (counts: { id: string }[]) => [...counts].sort((a, b) => (a.id < b.id ? -1 : 1));
  const compare = async () => {
    expect(await list.execute()).toEqual(await conversationListQuery(powerSync, 'me').execute());
    expect(byId(await unread.execute())).toEqual(byId(await unreadCounts(powerSync, 'me').execute()));
  };
  await compare();

  const run = (sql: string) => powerSync.execute(sql);
  const changes: Record<string, () => Promise<unknown>> = {
    'a message': () => write('second', 'r'),
    'the same one, read by its reader': () => messages.updateMessageStatus('second', 'read'),
    'its receipt': () => messages.createReadReceipt({ messageId: 'second', userId: 'me', readAt: new Date(), conversationId: 'r' }),
    'its picture': () => messages.addMediaToMessage('second', 'r', [{ name: 'cat.jpg', type: 'image/jpeg', size: 7 }]),
    'messages of two chats': () => Promise.all([write('third', 'r'), write('third in s', 's')]),
    'a deleted message': () => messages.hardDeleteMessages(['third']),
    'one that can’t be opened yet': () =>
      run(`INSERT INTO missing_messages (id, kind, conversation_id, sender_id, created_at, ask_at, refused_by, tries)
        VALUES ('sealed', 'direct', 't', 'ann', '2099', 1, '[]', 0)`),
    'a chat that is being cleared': () => hideChat(powerSync, 's'),
    'what was read on another device': () =>
      stream('conversation_participants', 't-me', { conversation_id: 't', user_id: 'me', last_read_at: '2099', is_pinned: 1 }),
    'a muted chat': () => run("UPDATE conversation_participants SET is_muted = 1 WHERE id = 'r-me'"),
    'a new contact': () => stream('contacts', 'ann', { owner_user_id: 'me', contact_user_id: 'ann', alias: 'Ann' }),
    'their new name': () => run("UPDATE contacts SET custom_nickname = 'Anna' WHERE id = 'ann'"),
    'a contact who is gone': () => run("DELETE FROM contacts WHERE id = 'ann'"),
    'a new conversation': () => stream('conversations', 'new', { type: 'group', updated_at: '2026-03-01' }),
    'a deleted one': () => run("DELETE FROM conversations WHERE id = 's'"),
    'a member who has left': () => run("DELETE FROM conversation_participants WHERE id = 'r-ann'"),
    'everything, when somebody signs out': () => emptyDatabase(powerSync),
    'the first chat of the next one': () => stream('conversations', 'r', { type: 'group', name: 'fresh', updated_at: '2026-01-01' }),
  };
  for (const [what, change] of Object.entries(changes)) {
    await change();
    await compare().catch((failure) => {
      throw new Error(`The list misses ${what}.`, { cause: failure });
    });
  }

  const asked = vi.spyOn(powerSync, 'get');
  const before = await list.execute();
  await stream('conversations', 'u', { type: 'group', updated_at: '2025-01-01' });
  const after = await list.execute();
  expect([after.length, after[0] === before[0]]).toEqual([2, true]);
  expect(asked.mock.lastCall?.[1]?.at(-1)).toBe('["r","u"]');
});

it('no row takes the others along, whatever its id or its text holds', async () => {
  const before = await conversationListQuery(device.powerSync, 'me').execute();
  const signs = 'x\u001ey\u001fz"\\';
  await stream('conversations', 'named', { type: 'group', name: signs, updated_at: '2026-01-04' });
  await stream('conversations', 'odd', { type: 'group', name: ['a'], avatar: 5, updated_at: '2026-01-03' });
  for (const id of [signs, 'x'.repeat(129)]) await stream('conversations', id, { type: 'group', updated_at: '2026-01-05' });
  await device.powerSync.execute('INSERT INTO ps_data__conversations(id, data) VALUES (?, ?)', ['broken', '{"name": "\u001e"}']);
  const after = await conversationListQuery(device.powerSync, 'me').execute();
  expect(after.map(({ id }) => id)).toEqual(['named', 'odd', ...before.map(({ id }) => id)]);
  expect(after.slice(0, 2).map(({ name, avatar }) => [name, avatar])).toEqual([
    [signs, null],
    ['["a"]', '5'],
  ]);
});

it('whoever picks a conversation to send to has it with their own role, the newest message first', async () => {
  await stream('conversation_roles', 'admin', { conversation_id: 'led', name: 'Admin' });
  for (const [id, last] of [
    ['led', 'm1'],
    ['later', 'm2'],
  ] as const) {
    await stream('conversations', id, { type: 'group', name: id, last_message_id: last, updated_at: '2026-01-01' });
    for (const user of ['me', 'bo'])
      await stream('conversation_participants', `${id}-${user}`, {
        conversation_id: id,
        user_id: user,
        role_id: id === 'led' ? 'admin' : null,
      });
  }
  const query = everyConversation(device.powerSync, 'me');
  const roles = async () =>
    (await query.execute())
      .filter(({ lastMessageId }) => lastMessageId)
      .map(({ id, participants }) => [id, participants.find(({ userId }) => userId === 'me')?.conversationRole?.name]);
  expect(await roles()).toEqual([
    ['later', undefined],
    ['led', 'Admin'],
  ]);
  await stream('conversation_roles', 'admin', { conversation_id: 'led', name: 'Member' });
  expect((await roles())[1]).toEqual(['led', 'Member']);
});
