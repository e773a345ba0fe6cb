import type { CommonPowerSyncDatabase, LockContext, Transaction } from '@powersync/common';
import { groupBy } from '@/platform/basics/group-by';
import { fileSystem } from '@/platform/disk/file-system';
import { databaseCopies } from '@/platform/storage/database-copies';
import { type Circle, findCircle, rememberGroup } from './conversations/friend';
import { type HistoryRecord, storeHistoryWithin } from './messages/history';
import { messageRows } from './messages/message-upserts';
import { rowCodec } from './row-codec';
import { messageLinks, messageMedia } from './schema/messages';
import { rowsOf } from './search/search-index';

/** A file that isn't taken in. Nothing was changed for it. */
export class UnfitCopy extends Error {
  constructor(readonly reason: 'damaged' | 'unknown' | 'foreign') {
    super(`The copy of the database is ${reason}.`);
  }
}

export type TakingIn = {
  userId: string;
  /**
   * Reads a message out of an open file, which anybody can have written, and gives nothing for what doesn't come in. Missing for a file that was
   * encrypted: nobody but the person can have written that.
   */
  clean?: (record: unknown) => HistoryRecord | undefined;
  onStep?(step: 'checking' | 'closing' | 'replacing' | 'replaced', fraction: number): void;
  /** Throws when the person no longer wants it. Not asked any more once the copy is in force. */
  proceed?(): void;
};

/** Using one of these twice would use message keys twice: the other side drops what it takes for old, and secrecy is gone. */
const NEVER_USED_AGAIN = ['signal_sessions', 'signal_sender_keys'];

const OWNER = 'mivra_copy_of';
const TAKEN_IN = [
  'messages',
  'message_media',
  'message_links',
  'deleted_messages',
  'signal_trust_state',
  'chats_for_two',
  'signal_group_readers',
  'contacts',
  'conversation_participants',
];

const detached = async <Result>(tx: LockContext, use: () => Promise<Result>) => {
  try {
    return await use();
  } finally {
    await tx.execute('DETACH DATABASE copy');
  }
};

/**
 * Writes a compact copy of one moment of the whole database, without the states of encrypted conversations. People go on chatting
 * meanwhile: what they write then is in the next copy.
 */
export async function writeCopy(powerSync: CommonPowerSyncDatabase, path: string, userId: string) {
  const name = databaseCopies.nameOf(path);
  try {
    // SQLite fills an empty file, but makes no folder for it.
    await (await fileSystem.create(path)).close();
    await powerSync.readLock((tx) => tx.getAll('VACUUM INTO ?', [name]));
    await powerSync.writeLock(async (tx) => {
      await attach(tx, name);
      await detached(tx, async () => {
        // Overwrites deleted rows, which could still be read from the file's free pages.
        await tx.getAll('PRAGMA copy.secure_delete = ON');
        for (const table of NEVER_USED_AGAIN) await tx.execute(`DELETE FROM copy.${rowsOf(table)}`);
        await tx.execute(`CREATE TABLE copy.${OWNER} (user_id TEXT NOT NULL)`);
        await tx.execute(`INSERT INTO copy.${OWNER} VALUES (?)`, [userId]);
      });
    });
    await databaseCopies.takeOut(path);
  } catch (failure) {
    await databaseCopies.forget(path).catch(() => {});
    throw failure;
  }
}

/**
 * Puts the history of a copy in force, in one transaction of the open database. Until that has ended the former state holds, whatever
 * happens, and afterwards the new one; writers wait so long, in every window, and every handle stays good.
 *
 * What the server fills is left to the server, whose word is newer than the copy's. So are changes that wait to be sent: those of a copy
 * would undo what has happened since. This device's keys and sessions are those of now. Messages that only this device has stay.
 */
export async function takeInCopy(powerSync: CommonPowerSyncDatabase, path: string, options: TakingIn) {
  const { onStep = () => {}, proceed = () => {} } = options;
  const name = databaseCopies.nameOf(path);
  await checkHeader(path);
  await databaseCopies.bringIn(path);
  try {
    onStep('checking', 0);
    await powerSync.readLock(async (tx) => {
      await attach(tx, name);
      await detached(tx, () => check(tx, options.userId));
    });
    proceed();
    onStep('closing', 0);
    await powerSync.writeLock(async (tx) => {
      await attach(tx, name);
      await detached(tx, async () => {
        await tx.execute('BEGIN IMMEDIATE');
        try {
          proceed();
          for await (const fraction of options.clean ? addHistory(tx, options.userId, options.clean) : replaceHistory(tx, options.userId)) {
            onStep('replacing', fraction);
            proceed();
          }
          await tx.execute('COMMIT');
        } catch (failure) {
          await tx.execute('ROLLBACK');
          throw failure;
        }
      });
    });
    onStep('replaced', 1);
  } finally {
    await databaseCopies.forget(path).catch(() => {});
  }
}

async function attach(tx: LockContext, name: string) {
  // Tabs share the connection: one that was closed in the middle has left its copy attached.
  const attached = await tx.getAll<{ name: string }>('PRAGMA database_list');
  if (attached.some((database) => database.name === 'copy')) await tx.execute('DETACH DATABASE copy');
  try {
    await tx.execute('ATTACH DATABASE ? AS copy', [name]);
    await tx.getAll('SELECT count(*) FROM copy.sqlite_master');
  } catch (failure) {
    await tx.execute('DETACH DATABASE copy').catch(() => {});
    throw /not a database|malformed|NOTADB|CORRUPT/i.test(String(failure)) ? new UnfitCopy('damaged') : failure;
  }
}

/** A file may claim to have pages of any size, and more of them than there are atoms. */
async function checkHeader(path: string) {
  const file = await fileSystem.open(path);
  const header = await file.read(100).finally(file.close);
  const { buffer, byteOffset, length } = header;
  const numbers = new DataView(buffer, byteOffset, length);
  if (length < 100 || !String.fromCharCode(...header.subarray(0, 16)).startsWith('SQLite format 3')) throw new UnfitCopy('damaged');
  // 65,536 doesn't fit and is written as 1.
  const pageSize = numbers.getUint16(16) === 1 ? 65_536 : numbers.getUint16(16);
  const isPossible = pageSize >= 512 && Number.isInteger(Math.log2(pageSize));
  if (!isPossible || numbers.getUint32(28) * pageSize > file.size) throw new UnfitCopy('damaged');
}

/**
 * Only plain tables, as SQLite itself understands them: reading a view, a virtual table or a column that is computed runs what the file
 * says, with all that the app's own database can do.
 */
async function tablesOf(tx: LockContext): Promise<Set<string>> {
  const found = await tx.getAll<{ name: string }>(
    `SELECT name FROM pragma_table_list AS tables WHERE schema = 'copy' AND type = 'table'
     AND NOT EXISTS (SELECT 1 FROM pragma_table_xinfo(tables.name, 'copy') WHERE hidden)`,
  );
  return new Set(found.map(({ name }) => `"${name}"`));
}

async function check(tx: LockContext, userId: string) {
  const tables = await tablesOf(tx);
  // CHECK constraints of the foreign file would run its own expressions.
  await tx.getAll('PRAGMA ignore_check_constraints = ON');
  // Only rows are read from a copy, never its indexes: comparing those with each other takes a browser minutes.
  for (const table of TAKEN_IN.map(rowsOf).filter((table) => tables.has(table))) {
    const found = await tx.getAll<{ quick_check: string }>(`PRAGMA copy.quick_check(${table})`).catch(() => []);
    if (found.length !== 1 || found[0]?.quick_check !== 'ok') throw new UnfitCopy('damaged');
  }
  const [messages, contacts, participants] = ['messages', 'contacts', 'conversation_participants'].map(rowsOf);
  if (![messages, contacts, participants].every((table) => table && tables.has(table))) throw new UnfitCopy('unknown');
  // A file that doesn't name its owner tells by what is in it: the contacts, and who takes part everywhere.
  const strangers = tables.has(`"${OWNER}"`)
    ? await tx.getAll(`SELECT 1 FROM copy.${OWNER} WHERE user_id <> ?`, [userId])
    : await tx.getAll(
        `SELECT 1 FROM copy.${contacts} WHERE json_extract(data, '$.owner_user_id') <> ?
         UNION ALL SELECT 1 FROM copy.${participants} GROUP BY json_extract(data, '$.conversation_id')
         HAVING max(json_extract(data, '$.user_id') = ?) = 0 LIMIT 1`,
        [userId, userId],
      );
  if (strangers.length) throw new UnfitCopy('foreign');
}

type StoredRow = { id: string; data: string };
const media = rowCodec(messageMedia);
const links = rowCodec(messageLinks);

/** What is no row of its table is passed by. */
const readable = <Row>({ parse }: { parse(row: StoredRow): Row }, rows: StoredRow[]): Row[] =>
  rows.flatMap((row) => {
    try {
      return [parse(row)];
    } catch {
      return [];
    }
  });

/** messages that are read at once out of an open file */
const READ = 500;

/**
 * Takes over the messages of an open file that aren't here yet, as those of another device are. Nobody can say who has written it: it
 * changes nothing that is here, and isn't asked whom the person has verified.
 */
async function* addHistory(tx: LockContext, userId: string, clean: NonNullable<TakingIn['clean']>): AsyncGenerator<number> {
  // Looked up before the first message is added: whoever has written in a chat for two counts as the friend there.
  const circles = new Map<string, Circle | undefined>();
  const mayHaveWritten = async ({ conversationId, senderId }: HistoryRecord) => {
    if (!circles.has(conversationId)) circles.set(conversationId, await findCircle(tx, conversationId, { userId, deviceId: '' }));
    const circle = circles.get(conversationId);
    return !circle || circle.isGroup || senderId === userId || circle.friendIds.includes(senderId);
  };
  const there = await tablesOf(tx);
  const [messages, ...tables] = ['messages', 'message_media', 'message_links'].map(rowsOf) as [string, string, string];
  const attached = tables.filter((table) => there.has(table));
  // They are found by their messages here: the file's own indexes may say anything.
  await tx.execute('CREATE TEMP TABLE attached_in_copy (message_id TEXT, source TEXT, place INTEGER)');
  try {
    for (const table of attached)
      await tx.execute(
        `INSERT INTO attached_in_copy SELECT json_extract(data, '$.message_id'), ?, rowid FROM copy.${table} WHERE json_valid(data)`,
        [table],
      );
    await tx.execute('CREATE INDEX temp.attached_in_copy_idx ON attached_in_copy (message_id)');
    const end = (await tx.get<{ last: number | null }>(`SELECT max(rowid) AS last FROM copy.${messages}`)).last ?? 0;
    for (let from = 0; from < end; from += READ) {
      const part = `copy.${messages} AS old WHERE old.rowid > ${from} AND old.rowid <= ${from + READ}`;
      const read = async <Row extends { messageId: string }>(table: string, codec: { parse(row: StoredRow): Row }) => {
        const rows = attached.includes(table)
          ? await tx.getAll<StoredRow>(
              `SELECT id, data FROM copy.${table} WHERE rowid IN
               (SELECT place FROM attached_in_copy WHERE source = ? AND message_id IN (SELECT old.id FROM ${part}))`,
              [table],
            )
          : [];
        return groupBy(readable(codec, rows), ({ messageId }) => messageId);
      };
      const [itemsOf, linksOf] = [await read(tables[0] as string, media), await read(tables[1] as string, links)];
      const rows = await tx.getAll<StoredRow>(
        `SELECT old.id, old.data FROM ${part} AND json_valid(old.data) AND old.id NOT IN (SELECT id FROM messages)
         AND NOT EXISTS (SELECT 1 FROM taken_back AS gone WHERE gone.id = old.id AND gone.sender_id = json_extract(old.data, '$.sender_id'))`,
      );
      const records = readable(messageRows, rows).map((row) => ({ ...row, media: itemsOf(row.id), links: linksOf(row.id) }));
      const taken: HistoryRecord[] = [];
      for (const record of records.flatMap((row) => clean(row) ?? [])) if (await mayHaveWritten(record)) taken.push(record);
      await storeHistoryWithin(tx as Transaction, taken);
      yield Math.min(from + READ, end) / (end + 1);
    }
  } finally {
    await tx.execute('DROP TABLE temp.attached_in_copy');
  }
  yield 1;
}

/** rows that go over at once */
const PART = 5000;

async function* replaceHistory(tx: LockContext, userId: string): AsyncGenerator<number> {
  const there = await tablesOf(tx);
  const [messages, media, links, deleted, trust, takenBack, friends, readers] = [
    'messages',
    'message_media',
    'message_links',
    'deleted_messages',
    'signal_trust_state',
    'taken_back',
    'chats_for_two',
    'signal_group_readers',
  ].map(rowsOf) as [string, string, string, string, string, string, string, string];
  const value = (row: string, column: string) => `json_extract(${row}.data, '$.${column}')`;

  // What was deleted for everybody, corrected or sent since then stays so.
  const changed = await tx.getAll<{ id: string }>(
    `SELECT now.id FROM copy.${messages} AS old JOIN main.${messages} AS now ON now.id = old.id WHERE json_valid(old.data)
     AND (${value('now', 'is_deleted_for_all')} = 1 OR ${value('now', 'updated_at')} > ${value('old', 'updated_at')}
       OR ${value('now', 'status_updated_at')} > ifnull(${value('old', 'status_updated_at')}, ''))
     UNION SELECT now.id FROM copy.${messages} AS old JOIN main.${takenBack} AS now ON now.id = old.id
     WHERE json_valid(old.data) AND ${value('now', 'sender_id')} = ${value('old', 'sender_id')}`,
  );
  const kept = [JSON.stringify(changed.map(({ id }) => id))];
  const isReplaced = (id: string) => `${id} NOT IN (SELECT value FROM json_each(?))`;
  // Each device gives the links of a text ids of its own.
  if (there.has(links))
    await tx.execute(
      `DELETE FROM main.${links} AS now WHERE ${value('now', 'message_id')} IN
       (SELECT id FROM copy.${messages}) AND ${isReplaced(value('now', 'message_id'))}`,
      kept,
    );

  const replaced = [messages, media, links].filter((table) => there.has(table));
  const ends = await Promise.all(
    replaced.map(async (table) => (await tx.get<{ last: number | null }>(`SELECT max(rowid) AS last FROM copy.${table}`)).last ?? 0),
  );
  const all = ends.reduce((sum, end) => sum + end, 1);
  let before = 0;
  for (const [at, table] of replaced.entries()) {
    const end = ends[at] ?? 0;
    for (let from = 0; from < end; from += PART) {
      const part = `copy.${table} AS old WHERE old.rowid > ${from} AND old.rowid <= ${from + PART} AND json_valid(old.data)
        AND ${isReplaced(table === messages ? 'old.id' : value('old', 'message_id'))}`;
      await tx.execute(`DELETE FROM main.${table} WHERE id IN (SELECT old.id FROM ${part})`, kept);
      await tx.execute(`INSERT INTO main.${table} (id, data) SELECT old.id, old.data FROM ${part}`, kept);
      yield (before + Math.min(from + PART, end)) / all;
    }
    before += end;
  }
  if (there.has(deleted))
    await tx.execute(`INSERT INTO main.${deleted} (id, data) SELECT old.id, old.data FROM copy.${deleted} AS old
      WHERE json_valid(old.data) AND NOT EXISTS (SELECT 1 FROM main.${deleted} AS now WHERE now.id = old.id)`);
  await tx.execute(`DELETE FROM main.${deleted} WHERE id IN (SELECT id FROM main.${messages})`);

  // Whom the person has verified, but for devices that they have met again meanwhile.
  if (there.has(trust))
    await tx.execute(`INSERT INTO main.${trust} (id, data) SELECT old.id, old.data FROM copy.${trust} AS old
      WHERE json_valid(old.data) AND NOT EXISTS (SELECT 1 FROM main.${trust} AS now WHERE now.id = old.id
        OR (${value('now', 'user_id')} = ${value('old', 'user_id')} AND ${value('now', 'device_id')} = ${value('old', 'device_id')}))`);

  // With whom they talk in which chat, or else the server would say it anew. Of groups only that they are some: nobody has this device's key.
  if (there.has(friends))
    await tx.execute(`INSERT INTO main.${friends} (id, data) SELECT old.id, old.data FROM copy.${friends} AS old
      WHERE json_valid(old.data) AND NOT EXISTS (SELECT 1 FROM main.${friends} AS now WHERE now.id = old.id)
        AND NOT EXISTS (SELECT 1 FROM main.${readers} AS now WHERE ${value('now', 'conversation_id')} = old.id)`);
  if (there.has(readers)) {
    const groups = await tx.getAll<{ id: string }>(
      `SELECT DISTINCT ${value('old', 'conversation_id')} AS id FROM copy.${readers} AS old WHERE json_valid(old.data)`,
    );
    for (const { id } of groups) await rememberGroup(tx, id, userId);
  }
  yield 1;
}
