/*
 * Tries the database manager on real SQLite files and looks at what lies on disk, not only at the
 * manager's answers. One database, filled once before the tests, serves them in the order written:
 * the first counts and copies the seeded rows, the last clears them away. A test that needs those
 * rows has to stand before the clearing.
 */
import { readFile, stat } from 'node:fs/promises';
import Sqlite from 'better-sqlite3';
import { beforeAll, expect, it } from 'vitest';
import { ConversationRepository } from './conversations/conversation-repository';
import { MessageRepository } from './messages/message-repository';
import { getPowerSyncInstance, PowerSyncManager } from './power-sync-manager';

const manager = PowerSyncManager.getInstance();
let messages: MessageRepository;

beforeAll(async () => {
  const { db, powerSync } = getPowerSyncInstance();
  messages = new MessageRepository(db, powerSync);
  await messages.setupSearch();
  await messages.upsertMany(['one', 'two'].map((id) => ({ id, conversationId: 'c', senderId: 'ada', content: `marzipan ${id}` })));
  await new ConversationRepository(db, powerSync).createConversation({ createdBy: 'ada', name: 'Baking' });
});

it('copies the whole database into one file that can be checked and searched', async () => {
  expect(await manager.getTableStats()).toEqual({ messages: 2, conversations: 1, contacts: 0, media: 0 });
  await manager.checkpointWAL();
  const { db, wal } = manager.getDbFilePaths();
  expect((await stat(wal)).size).toBe(0);
  // The apostrophe would end a quoted SQL string too early; the path gets through because it is
  // bound as a parameter.
  await manager.vacuumInto(`${db} that's a copy`);
  const copy = new Sqlite(`${db} that's a copy`, { readonly: true });
  expect(copy.pragma('integrity_check', { simple: true })).toBe('ok');
  expect(copy.prepare("SELECT message_id FROM messages_fts WHERE messages_fts MATCH 'two'").all()).toEqual([{ message_id: 'two' }]);
  copy.close();
  expect(await manager.verifyIntegrity()).toBe(true);
});

// Case doesn't matter, so SQLITE_NOTADB is found by its lower-case form. The bare string holds a
// known phrase too, but gives false because it isn't an Error.
it.each([
  [new Error('Error: SQLITE_NOTADB: 26'), true],
  [new Error('database disk image is malformed'), true],
  [new Error('database is locked'), false],
  [new Error('unable to open database file'), false],
  ['file is not a database', false],
])('tells whether %s means a damaged file: %s', (failure, expected) => expect(manager.isCorruptionError(failure)).toBe(expected));

it('empties itself without a trace, and goes on working', async () => {
  await messages.softDeleteMessage('one');
  await manager.clearInPlace();
  expect(await manager.getTableStats()).toEqual({ messages: 0, conversations: 0, contacts: 0, media: 0 });
  await manager.checkpointWAL();
  const { db, wal } = manager.getDbFilePaths();
  // The raw bytes are searched because SQLite can leave a deleted row's text in free pages, where
  // no query shows it.
  for (const file of [db, wal]) expect((await readFile(file)).includes('marzipan')).toBe(false);
  await messages.upsertMessage({ id: 'new', conversationId: 'c', senderId: 'bo', content: 'hello' });
  expect(await messages.searchMessages('hel')).toMatchObject([{ id: 'new' }]);
});
