import type { CommonPowerSyncDatabase, LockContext } from '@powersync/common';
import { lastNameSought } from '../people/full-name';
import { AppSchema } from '../schema/schema';
import { folded } from './folding';

/**
 * A full-text index and the triggers that keep it in step with the rows, however these change: written here or by the server.
 * The sync client keeps each table's rows in one of its own, as an id beside a JSON text; the triggers sit on those.
 */
export type SearchIndex = {
  /** full-text tables with their columns */
  tables: Record<string, string>;
  triggers: Record<string, string>;
  /** indexes of the rows that only some of them are in */
  indexes?: Record<string, string>;
  /** statements that write the entries of all stored rows */
  fill: string[];
  /** Each finds an entry whose number belongs to another row, as copying a database file may leave it. */
  misplaced: string[];
};

export function rowsOf(table: string): string {
  const found = AppSchema.tables.find(({ name, viewName }) => name === table || viewName === table);
  if (!found) throw new Error(`[FTS] Could not find internal table name for ${table}`);
  return `"${found.internalName}"`;
}

/** Written exactly like in the indexes of the rows, or SQLite wouldn't use them. */
export const column = (row: string, name: string) => `CAST(json_extract(${row}.data, '$.${name}') as TEXT)`;
const columns = (row: string, names: string[]) => names.map((name) => column(row, name)).join(', ');
/** As the index holds them. */
export const foldedColumns = (row: string, names: string[]) =>
  names
    .map((name) => folded(name === 'last_name' ? lastNameSought(column(row, 'first_name'), column(row, name)) : column(row, name)))
    .join(', ');
export const isFilled = (row: string, name: string) => `trim(coalesce(${column(row, name)}, '')) <> ''`;
export const hasAny = (row: string, names: string[]) => `coalesce(${columns(row, names)}) IS NOT NULL`;

type TriggerEvent = 'INSERT' | 'DELETE' | { UPDATE: string[] };

/** An update counts only when it changes one of the named columns. */
export function trigger(event: TriggerEvent, rows: string, statements: string[]): string {
  const body = `BEGIN ${statements.map((statement) => `${statement};`).join(' ')} END`;
  if (typeof event === 'string') return `AFTER ${event} ON ${rows} ${body}`;
  const isChanged = event.UPDATE.map((name) => `${column('old', name)} IS NOT ${column('new', name)}`).join(' OR ');
  return `AFTER UPDATE ON ${rows} WHEN ${isChanged} ${body}`;
}

async function isCurrent(powerSync: CommonPowerSyncDatabase, wanted: Map<string, string>, misplaced: string[]) {
  return powerSync.readTransaction(async (tx) => {
    const made = await tx.getAll<{ name: string; sql: string }>(
      'SELECT name, sql FROM sqlite_master WHERE name IN (SELECT value FROM json_each(?))',
      [JSON.stringify([...wanted.keys()])],
    );
    if (made.length !== wanted.size || made.some(({ name, sql }) => sql !== wanted.get(name))) return false;
    for (const query of misplaced) if (await tx.getOptional(query)) return false;
    return true;
  });
}

/** SQLite leaves the part behind in which a table keeps the columns that it doesn't search, and then can't make the table again. */
export async function dropSearchTable(tx: LockContext, name: string) {
  await tx.execute(`DROP TABLE IF EXISTS ${name}`);
  // Read anew, the schema no longer counts it among the parts of a table, which nobody may drop.
  await tx.execute('PRAGMA writable_schema = RESET');
  await tx.execute(`DROP TABLE IF EXISTS ${name}_content`);
}

// What stands under and beside the letters of Hindi or Bengali belongs to the word.
const WORDS = `tokenize="unicode61 remove_diacritics 2 categories 'L* N* Co Mn Mc'"`;

/**
 * Makes the index when it is missing, was made otherwise or copied badly. From then on the triggers keep it current, so nearly every
 * call finds it in order and leaves it alone.
 */
export async function prepareSearch(powerSync: CommonPowerSyncDatabase, { tables, triggers, indexes = {}, fill, misplaced }: SearchIndex) {
  const wanted = new Map([
    ...Object.entries(tables).map(([name, columns]) => [name, `CREATE VIRTUAL TABLE ${name} USING fts5(${columns}, ${WORDS})`] as const),
    ...Object.entries(triggers).map(([name, rest]) => [name, `CREATE TRIGGER ${name} ${rest}`] as const),
    ...Object.entries(indexes).map(([name, rest]) => [name, `CREATE INDEX ${name} ${rest}`] as const),
  ]);
  if (await isCurrent(powerSync, wanted, misplaced)) return;
  await powerSync.writeTransaction(async (tx) => {
    for (const name of Object.keys(triggers)) await tx.execute(`DROP TRIGGER IF EXISTS ${name}`);
    for (const name of Object.keys(tables)) await dropSearchTable(tx, name);
    for (const name of Object.keys(indexes)) await tx.execute(`DROP INDEX IF EXISTS ${name}`);
    for (const sql of [...wanted.values(), ...fill]) await tx.execute(sql);
  });
}
