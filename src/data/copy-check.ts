import type { LockContext } from '@powersync/common';
import { fileSystem } from '@/platform/disk/file-system';
import { rowsOf } from './search/search-index';

/** A file that isn't taken in. Nothing was changed for it. */
export class UnfitCopy extends Error {
  constructor(readonly reason: 'damaged' | 'unknown' | 'foreign') {
    super(`The copy of the database is ${reason}.`);
  }
}

/** the table in which a copy names whose it is */
export const OWNER = 'mivra_copy_of';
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

/** A file may claim to have pages of any size, and more of them than it holds. */
export async function checkHeader(path: string) {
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
export async function tablesOf(tx: LockContext): Promise<Set<string>> {
  const found = await tx.getAll<{ name: string }>(
    `SELECT name FROM pragma_table_list AS tables WHERE schema = 'copy' AND type = 'table'
     AND NOT EXISTS (SELECT 1 FROM pragma_table_xinfo(tables.name, 'copy') WHERE hidden)`,
  );
  return new Set(found.map(({ name }) => `"${name}"`));
}

/** Whether the tables that are taken over are whole, and the person's own. */
export async function checkRows(tx: LockContext, userId: string) {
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
