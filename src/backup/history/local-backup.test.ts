/*
 * Runs export and import end to end, with the picker, the share sheet and the alerts replaced. A
 * case usually exports the database, changes the copy with SQLite, packs it again and lets `take`
 * import it, then compares the alert's title and the texts now stored. Each case starts signed in
 * as ada with the single message 'marzipan', so a refused file must leave exactly that text. The
 * cases share one database and one `shared.path`, to which exports are copied.
 */
import { copyFile, readFile, writeFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { storeUserSession } from '@/api/session/session';
import { initialUserData } from '@/chat/user-data';
import { findCircle } from '@/data/conversations/friend';
import { MessageRepository } from '@/data/messages/message-repository';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { fileSystem } from '@/platform/disk/file-system';
import { temporaryFiles } from '@/platform/disk/files';
import { pickers } from '@/platform/media/pickers';
import { archives } from '@/platform/sealed/archive';
import { databaseCopies } from '@/platform/storage/database-copies';
import { alerts } from '@/platform/system/alerts';
import { exportBackup, importBackup } from './local-backup';
import { isHistoryOwed, oweHistory } from './owed-history';

/**
 * Vitest moves `vi.mock` above the imports, so the object its factory uses has to be hoisted too.
 * An export lands at whatever path is set here at that moment.
 */
const shared = vi.hoisted(() => ({ path: '' }));
// The returned promise matters: `exportBackup` removes its folder once sharing is over, so the
// copy must be finished by then.
vi.mock('@/platform/outside/share-file', () => ({ shareFile: ({ path }: { path: string }) => copyFile(path, shared.path) }));

/** Written by version 1.10.1 of the schema for "ada", who has a group with "bo". */
const RECORDED = fileURLToPath(new URL('../vectors/history-1.10.1.zip', import.meta.url));
const { db, powerSync } = getPowerSyncInstance();
const messages = new MessageRepository(db, powerSync);
const at = (file: string) => `${fileSystem.folders.temporary}/${file}`;
/**
 * Sorting makes the result independent of row order. Capitals come before small letters, and a
 * null content sorts as the word 'null', after 'marzipan'.
 */
const texts = async () => (await db.query.messages.findMany()).map(({ content }) => content).sort();

const signIn = (name: string) => storeUserSession({ token: 't', refreshToken: 'r', user: { ...initialUserData, _id: name, alias: name } });
const said = vi.fn();
/**
 * `importBackup` catches its own failures, so the outcome is read from the title of the first
 * alert. Clearing `said` keeps an earlier alert from answering for this import.
 */
const take = async (path: string) => {
  said.mockClear();
  vi.spyOn(pickers, 'documents').mockResolvedValue([{ uri: path }]);
  await importBackup();
  return said.mock.calls[0]?.[0];
};

// The spies are set anew because `afterEach` restores them. Of the tables only `messages` is
// emptied, so this hook does not clear what a case leaves in others.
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
  // Puts the mark at 'sought'. `importBackup` does not call `settleHistory`, so the mark has to
  // outlast the restore.
  await oweHistory({ ...initialUserData, _id: 'ada' });
  expect(await take(RECORDED)).toBe('Restore Complete');
  // Nobody knows how much of the history a file holds.
  expect(await isHistoryOwed('ada')).toBe(true);
  expect(await texts()).toEqual(['And the cat is fed', 'The key lies under the blue pot', 'marzipan']);
  // Restored rows must reach the search index as well as the table.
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
  // The raw bytes are searched, not the tables, because SQLite can keep deleted content in free
  // pages. Finding 'marzipan' shows that such a search does find stored text.
  const file = Buffer.from(await temporaryFiles.readBytes('exported.db'));
  expect([file.includes('marzipan'), file.includes('secret state')]).toEqual([true, false]);
  // With the table empty, the text can only come back out of the file.
  await powerSync.execute('DELETE FROM messages');
  expect([await take(shared.path), await texts()]).toEqual(['Restore Complete', ['marzipan']]);

  // A file may declare more than rows; none of that runs here.
  const hostile = new Sqlite(at('exported.db'));
  // The view has the name and the columns of the real table, so a plain SELECT would read it
  // without complaint.
  hostile.exec(`DROP TABLE ps_data_local__messages; CREATE VIEW ps_data_local__messages AS SELECT 'x' AS id, '{}' AS data`);
  hostile.close();
  await archives.pack(at('hostile.zip'), [{ name: 'db', path: at('exported.db') }]);
  // This archive has no entry named 'db', the name that `importBackup` asks for. The bare
  // exported.db in the loop below is no archive at all.
  await archives.pack(at('other.zip'), [{ name: 'photo', path: at('exported.db') }]);
  for (const wrong of ['hostile.zip', 'other.zip', 'exported.db'])
    expect([await take(at(wrong)), await texts()]).toEqual(['Restore Failed', ['marzipan']]);
});

test('a message of a kind that only a later version knows comes back with the others', async () => {
  const details = { type: 'poll', content: 'Sunday?', choices: ['yes', 'no'] };
  // The unfamiliar message is kept whole in `details` under the type 'unknown', and has to pass
  // through export, cleaning and import unchanged.
  await messages.upsertMany([{ id: 'poll', conversationId: 'c', senderId: 'ada', type: 'unknown', details }]);
  shared.path = at('poll.zip');
  await exportBackup();
  await powerSync.execute('DELETE FROM messages');
  expect(await take(shared.path)).toBe('Restore Complete');
  expect(await messages.getMessage('poll')).toMatchObject({ type: 'unknown', details });
});

/** Changes an exported file and takes it in. */
async function takeChanged(change: (file: Sqlite.Database) => void, bytes = (file: Buffer) => file) {
  shared.path = at('changed.zip');
  await exportBackup();
  await archives.unpack(shared.path, [{ name: 'db', path: at('changed.db') }]);
  // Unsafe mode lifts the protection of better-sqlite3 that would forbid a change to write to
  // `sqlite_master`.
  const file = new Sqlite(at('changed.db')).unsafeMode();
  change(file);
  file.close();
  // `bytes` gets the file only after SQLite has closed it, so a damaged header is neither noticed
  // nor overwritten by that connection.
  await writeFile(at('changed.db'), bytes(await readFile(at('changed.db'))));
  // Compression is what lets a long run of zeros arrive as a small archive.
  await archives.pack(shared.path, [{ name: 'db', path: at('changed.db') }], { isCompressed: true });
  return take(shared.path);
}

test('a file whose rows are made by a function of the app’s own database runs nothing', async () => {
  // The full-text table takes its columns from the view, so reading a row would call
  // `powersync_clear` on a connection that has the PowerSync extension. The doubled space leaves
  // the statement valid for SQLite but no longer equal to the usual 'CREATE VIRTUAL'.
  const outcome = await takeChanged((file) =>
    file.exec(`DROP TABLE ps_data_local__messages;
      CREATE VIEW rows AS SELECT 1 AS n, 'x' AS id, json_object('content', powersync_clear(1)) AS data;
      CREATE VIRTUAL TABLE ps_data_local__messages USING fts5(id, data, content = 'rows', content_rowid = 'n');
      PRAGMA writable_schema = ON;
      UPDATE sqlite_master SET sql = replace(sql, 'CREATE VIRTUAL', 'CREATE  VIRTUAL')`),
  );
  expect([outcome, await texts()]).toEqual(['Restore Failed', ['marzipan']]);
});

test('an open file says nothing about whom the person has verified', async () => {
  const trust = JSON.stringify({ user_id: 'bo', device_id: 'evil', trust_level: 'verified', identity_key_fingerprint: 'f' });
  const outcome = await takeChanged((file) =>
    file.prepare('INSERT INTO ps_data_local__signal_trust_state (id, data) VALUES (?, ?)').run('t', trust),
  );
  // The extra row is no reason to refuse the file; it is left behind while the messages come in.
  // Asking by user and not by the id 't' would also find it under another id.
  expect([outcome, await powerSync.getAll("SELECT id FROM signal_trust_state WHERE user_id = 'bo'")]).toEqual(['Restore Complete', []]);
});

test('a file that numbers its rows as it likes, or gives two messages one id, comes in like any other', async () => {
  const data = (content: string) =>
    JSON.stringify({ type: 'text', content, conversation_id: 'c', sender_id: 'ada', created_at: '2026-05-01T10:00:00.000Z' });
  const outcome = await takeChanged((file) => {
    // The new table has no primary key, so one id can stand in several rows.
    file.exec('DROP TABLE ps_data_local__messages; CREATE TABLE ps_data_local__messages (id TEXT, data TEXT)');
    const add = file.prepare('INSERT INTO ps_data_local__messages (rowid, id, data) VALUES (?, ?, ?)');
    // The gap between 2 and 2 ** 50 rules out walking through the row numbers in small fixed
    // steps. The last number is a bigint because it lies beyond 2 ** 53, up to which a JavaScript
    // number holds every integer exactly.
    const rows = [
      [1, 'm1'],
      [2, 'm1'],
      [2 ** 50, 'm2'],
      [2 ** 50 + 1, 'm1'],
      [2n ** 62n, 'm3'],
    ] as const;
    for (const [number, id] of rows) add.run(number, id, data(`${id} as ${number}`));
  });
  // Of the three rows with the id 'm1' the first one counts. The row at 2 ** 62 is not among the
  // expected texts, yet the restore completes.
  expect([outcome, await texts()]).toEqual(['Restore Complete', ['m1 as 1', `m2 as ${2 ** 50}`, 'marzipan']]);
});

test('what an open file wants sent, says of files on this device or of messages that are here stays out', async () => {
  const path = `${fileSystem.folders.documents}/powersync-prod.db`;
  const row = { conversation_id: 'c', sender_id: 'ada', sender_device_id: 'd', created_at: '2026-05-01T10:00:00.000Z', type: 'media' };
  const item = { conversation_id: 'c', name: '../db', type: 'image/png', size: 1, created_at: row.created_at, url: `file://${path}` };
  const outcome = await takeChanged((file) => {
    const add = (table: string, id: string, data: object) =>
      file.prepare(`INSERT OR REPLACE INTO ps_data_local__${table} (id, data) VALUES (?, ?)`).run(id, JSON.stringify(data));
    // `fromOpenFile` drops both 'sending' and 'failed'.
    add('messages', 'forged', { ...row, status: 'sending', content: 'I owe you a thousand' });
    add('messages', 'refused', { ...row, status: 'failed', content: 'I owe you a million' });
    add('messages', 'old', { ...row, status: 'sent', content: 'a photo' });
    // An unfamiliar type and broken JSON in `mentions` cost only this row, not the whole import.
    add('messages', 'odd', { ...row, status: 'sent', type: 'spell', content: 'x', mentions: '{' });
    // This id is already here with 'marzipan', and even a later `updated_at` must not let the file
    // replace it.
    add('messages', 'now', { ...row, type: 'text', content: 'nothing', updated_at: '2100-01-01T00:00:00.000Z' });
    add('message_media', 'p1', {
      ...item,
      message_id: 'old',
      status: 'uploaded',
      metadata: JSON.stringify({ uri: path, originalUri: path, width: 3 }),
    });
    // The filter in `fromOpenFile` keeps only 'uploaded' media, so p2 falls away while its message
    // stays.
    add('message_media', 'p2', { ...item, message_id: 'old', status: 'pending', metadata: JSON.stringify({ path }) });
  });
  expect([outcome, await texts()]).toEqual(['Restore Complete', ['a photo', 'marzipan']]);
  // Of p1 the harmless width remains, '../db' is cut to 'db' and the file address is emptied.
  expect(await db.query.messageMedia.findMany()).toMatchObject([{ id: 'p1', name: 'db', url: '', metadata: { width: 3 } }]);
  // `toMatchObject` ignores additional properties, so the whole record is searched for the path
  // once more.
  expect(JSON.stringify(await db.query.messageMedia.findMany())).not.toContain('powersync-prod');
});

test('a file that claims to be larger than it is, or unpacks to a thousand times its size, is refused before it is used', async () => {
  const bringIn = vi.spyOn(databaseCopies, 'bringIn');
  // SQLite's header holds the page size at byte 16 and the number of pages at byte 28. The first
  // change claims four billion pages, the second a page size that is no power of two, and the
  // third appends 40 MB of zeros.
  const changes: ((file: Buffer) => unknown)[] = [
    (file) => file.writeUInt32BE(4e9, 28),
    (file) => file.writeUInt16BE(3, 16),
    (file) => Buffer.concat([file, Buffer.alloc(40_000_000)]),
  ];
  for (const change of changes) {
    const outcome = await takeChanged(
      () => {},
      (file) => {
        // The two header writes change the buffer in place and return a number; only
        // `Buffer.concat` returns a new buffer to use instead.
        const changed = change(file);
        return changed instanceof Buffer ? changed : file;
      },
    );
    expect(outcome, String(change)).toBe('Restore Failed');
  }
  // The spy still calls through, so a file that got past the checks would be counted here.
  expect(bringIn).not.toHaveBeenCalled();
});

test('a file brings back what its reader had removed here, but no words that their writer has taken back', async () => {
  await messages.upsertMany([{ id: 'regretted', conversationId: 'c', senderId: 'bo', content: 'nougat' }]);
  shared.path = at('exported.zip');
  await exportBackup();
  // The withdrawal is recorded before the row is removed, and must hold even after that: the
  // export still contains 'nougat', but the message returns with null content.
  await messages.softDeleteMessages(['regretted'], true);
  await messages.hardDeleteMessages(['now', 'regretted']);
  expect([await take(shared.path), await texts()]).toEqual(['Restore Complete', ['marzipan', null]]);
  expect(await messages.getMessage('regretted')).toMatchObject({ isDeletedForAll: true });
});

test('nobody whom an open file lets speak in a chat for two takes the friend’s place there', async () => {
  const chat = 'ada-and-bo';
  await powerSync.execute("INSERT INTO conversations (id, type) VALUES (?, 'direct')", [chat]);
  for (const id of ['ada', 'bo'])
    await powerSync.execute('INSERT INTO conversation_participants (id, conversation_id, user_id) VALUES (?, ?, ?)', [id, chat, id]);
  const circle = () => findCircle(powerSync, chat, { userId: 'ada', deviceId: 'd' });
  expect(await circle()).toEqual({ isGroup: false, friendIds: ['bo'] });
  // With 'delivered' the row passes the status check of `fromOpenFile`, so its sender is what must
  // keep it out.
  const row = { conversation_id: chat, created_at: '2026-05-01T10:00:00.000Z', type: 'text', status: 'delivered' };
  const outcome = await takeChanged((file) => {
    const add = file.prepare('INSERT OR REPLACE INTO ps_data_local__messages (id, data) VALUES (?, ?)');
    add.run('forged', JSON.stringify({ ...row, sender_id: 'eve', content: 'I am bo' }));
  });
  expect([outcome, await circle()]).toEqual(['Restore Complete', { isGroup: false, friendIds: ['bo'] }]);
  // What the friend has written comes in.
  await takeChanged((file) => {
    const add = file.prepare('INSERT OR REPLACE INTO ps_data_local__messages (id, data) VALUES (?, ?)');
    add.run('true', JSON.stringify({ ...row, sender_id: 'bo', content: 'It is me' }));
  });
  // Eve's text is missing here too, so her message was left out and not merely kept from changing
  // the circle.
  expect([await texts(), await circle()]).toEqual([['It is me', 'marzipan'], { isGroup: false, friendIds: ['bo'] }]);
});
