import { copyFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { storeUserSession } from '@/api/session/session';
import { initialUserData } from '@/chat/user-data';
import { MessageRepository } from '@/data/messages/message-repository';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { archives } from '@/platform/files/archive';
import { fileSystem } from '@/platform/files/file-system';
import { temporaryFiles } from '@/platform/files/files';
import { pickers } from '@/platform/media/pickers';
import { alerts } from '@/platform/system/alerts';
import { exportBackup, importBackup } from './local-backup';

const shared = vi.hoisted(() => ({ path: '' }));
vi.mock('@/platform/files/share-file', () => ({ shareFile: ({ path }: { path: string }) => copyFile(path, shared.path) }));

/** Written by version 1.10.1 of the schema for "ada", who has a group with "bo". */
const RECORDED = fileURLToPath(new URL('../vectors/history-1.10.1.zip', import.meta.url));
const { db, powerSync } = getPowerSyncInstance();
const messages = new MessageRepository(db, powerSync);
const at = (file: string) => `${fileSystem.folders.temporary}/${file}`;
const texts = async () => (await db.query.messages.findMany()).map(({ content }) => content).sort();

const signIn = (name: string) => storeUserSession({ token: 't', refreshToken: 'r', user: { ...initialUserData, _id: name, alias: name } });
const said = vi.fn();
const take = async (path: string) => {
  said.mockClear();
  vi.spyOn(pickers, 'documents').mockResolvedValue([{ uri: path }]);
  await importBackup();
  return said.mock.calls[0]?.[0];
};

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(alerts, 'show').mockImplementation(said);
  await signIn('ada');
  await messages.setupSearch();
  await powerSync.execute('DELETE FROM messages');
  await messages.upsertMany([{ id: 'now', conversationId: 'c', senderId: 'ada', content: 'marzipan' }]);
});
afterEach(() => vi.restoreAllMocks());

test('a history of an earlier version comes in for its owner and for nobody else', async () => {
  await signIn('cyd');
  expect([await take(RECORDED), await texts()]).toEqual(['Restore Failed', ['marzipan']]);
  await signIn('ada');
  expect(await take(RECORDED)).toBe('Restore Complete');
  expect(await texts()).toEqual(['And the cat is fed', 'The key lies under the blue pot', 'marzipan']);
  expect(await messages.searchMessages('blue')).toMatchObject([{ id: 'm1' }]);
  expect(await powerSync.getAll('SELECT * FROM signal_sessions')).toEqual([]);
});

test('what is exported comes in again, and opens no later message', async () => {
  await powerSync.execute(
    "INSERT INTO signal_sessions (id, recipient_user_id, recipient_device_id, session_state) VALUES ('s', 'bo', '1', 'secret state')",
  );
  await temporaryFiles.writeText('exported.zip', '');
  shared.path = at('exported.zip');
  await exportBackup();
  expect(await archives.unpack(shared.path, [{ name: 'db', path: at('exported.db') }])).toEqual(['db']);
  const file = Buffer.from(await temporaryFiles.readBytes('exported.db'));
  expect([file.includes('marzipan'), file.includes('secret state')]).toEqual([true, false]);
  await powerSync.execute('DELETE FROM messages');
  expect([await take(shared.path), await texts()]).toEqual(['Restore Complete', ['marzipan']]);

  // A file may declare more than rows; none of that runs here.
  const hostile = new Sqlite(at('exported.db'));
  hostile.exec(`DROP TABLE ps_data_local__messages; CREATE VIEW ps_data_local__messages AS SELECT 'x' AS id, '{}' AS data`);
  hostile.close();
  await archives.pack(at('hostile.zip'), [{ name: 'db', path: at('exported.db') }]);
  await archives.pack(at('other.zip'), [{ name: 'photo', path: at('exported.db') }]);
  for (const wrong of ['hostile.zip', 'other.zip', 'exported.db'])
    expect([await take(at(wrong)), await texts()]).toEqual(['Restore Failed', ['marzipan']]);
});
