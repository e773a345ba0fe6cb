import type { CommonPowerSyncDatabase, LockContext } from '@powersync/common';
import { dropSearchTable } from './search/search-index';

type Made = { type: 'index' | 'table' | 'trigger'; name: string; sql: string };

/**
 * Deleting rows reads the pages that they lie in. What no table holds any more is left out by the next VACUUM, unread. Gives whether it was
 * allowed: Node's driver protects the list of tables.
 */
async function forgetTables(connection: LockContext, schema: string): Promise<boolean> {
  try {
    await connection.execute('PRAGMA writable_schema = ON');
    await connection.execute('DELETE FROM sqlite_master');
  } catch (failure) {
    if (!String(failure).includes('may not be modified')) throw failure;
    return false;
  } finally {
    await connection.execute('PRAGMA writable_schema = RESET');
  }
  await connection.execute('SELECT powersync_replace_schema(?)', [schema]);
  return true;
}

/** Leaves the open database as a new one, with empty tables for searching and noting changes where there were any. Whoever holds it goes on with it. */
export async function emptyDatabase(powerSync: CommonPowerSyncDatabase) {
  // The sync client ends with several transactions, each of which waits its turn while something long is under way, such as the making of
  // a search index. With the tables that ends as well, so they go first.
  const schema = JSON.stringify(powerSync.schema.toJSON());
  await Promise.all([powerSync.disconnect(), powerSync.writeLock((connection) => forgetAll(connection, schema))]);
  // Removes what the sync client has written meanwhile, and tells it that it has nothing any more.
  await powerSync.disconnectAndClear();
  await powerSync.writeLock(async (connection) => {
    await connection.execute('VACUUM');
    // Until then the file still holds all that was in it.
    await connection.getAll('PRAGMA wal_checkpoint(TRUNCATE)');
  });
}

async function forgetAll(connection: LockContext, schema: string) {
  // The sync client makes all the others.
  const own = await connection.getAll<Made>(
    `SELECT type, name, sql FROM sqlite_master
     WHERE sql LIKE 'CREATE VIRTUAL TABLE%fts5%' OR (type = 'trigger' AND sql LIKE '%\\_fts%' ESCAPE '\\') OR name LIKE 'changed\\_chats%' ESCAPE '\\'
     OR (type = 'index' AND name NOT LIKE 'ps\\_%' ESCAPE '\\' AND sql IS NOT NULL) ORDER BY type`,
  );
  await connection.execute('BEGIN IMMEDIATE');
  try {
    if (!(await forgetTables(connection, schema))) {
      // Otherwise each deleted row would be looked for in the search tables, and be noted.
      for (const { type, name } of [...own].reverse())
        await (type === 'table' ? dropSearchTable(connection, name) : connection.execute(`DROP ${type} "${name}"`));
      await connection.execute('SELECT powersync_clear(1)');
    }
    for (const { sql } of own) await connection.execute(sql);
    await connection.execute('COMMIT');
  } catch (failure) {
    await connection.execute('ROLLBACK');
    throw failure;
  }
}
