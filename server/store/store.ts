import { createHash } from 'node:crypto';
import { renameSync } from 'node:fs';
import Database from 'better-sqlite3';
import { fullName } from '../../src/data/people/full-name';
import { foldText } from '../../src/data/search/folding';
import { SYNC_SCHEMA } from '../sync/schema';
import { SCHEMA } from './schema';

const TABLES = SCHEMA + SYNC_SCHEMA;
const VERSION = createHash('sha256').update(TABLES).digest().readUInt32BE() >>> 1;

/** A file with other tables than ours is put aside, and a new one begun. */
function openFile(file: string) {
  const db = new Database(file);
  const isNew = !db.prepare('SELECT 1 FROM sqlite_schema').get();
  if (isNew || db.pragma('user_version', { simple: true }) === VERSION) return db;
  db.pragma('journal_mode = DELETE');
  db.close();
  renameSync(file, `${file}.old`);
  console.log(`The data is of another version of this server. It lies in ${file}.old now; the server starts anew.`);
  return new Database(file);
}

export type Value = string | number | null;
export type Row = Record<string, Value>;

/** The server's one SQLite file. Values are always bound; column names come from our own code only. */
export class Store {
  private readonly db: Database.Database;
  private readonly statements = new Map<string, Database.Statement>();
  private readonly numbered = new Set<Database.Statement>();
  private readonly columnNames = new Map<string, Set<string>>();
  /** called after every write, also inside a transaction */
  onWrite: () => void = () => {};

  constructor(file: string) {
    this.db = openFile(file);
    // Names are found as the client finds those that it knows.
    this.db.function('folded', { deterministic: true }, (text) => (typeof text === 'string' ? foldText(text) : null));
    this.db.function('full_name', { deterministic: true }, (firstName, lastName) =>
      fullName({ firstName: String(firstName ?? ''), lastName: String(lastName ?? '') }),
    );
    this.db.pragma('journal_mode = WAL');
    this.db.pragma('synchronous = NORMAL');
    this.db.pragma('foreign_keys = ON');
    this.db.exec(TABLES);
    this.db.pragma(`user_version = ${VERSION}`);
  }

  private statement(sql: string, values: Value[]) {
    let statement = this.statements.get(sql);
    if (!statement) {
      statement = this.db.prepare(sql);
      // The driver takes numbered parameters by name.
      if (sql.includes('?1')) this.numbered.add(statement);
      this.statements.set(sql, statement);
    }
    const bound = this.numbered.has(statement) ? [Object.fromEntries(values.map((value, i) => [i + 1, value]))] : values;
    return { statement, bound };
  }

  all<Result = Row>(sql: string, ...values: Value[]) {
    const { statement, bound } = this.statement(sql, values);
    return statement.all(...bound) as Result[];
  }

  get<Result = Row>(sql: string, ...values: Value[]) {
    const { statement, bound } = this.statement(sql, values);
    return statement.get(...bound) as Result | undefined;
  }

  /** Gives the number of changed rows. */
  run(sql: string, ...values: Value[]) {
    const { statement, bound } = this.statement(sql, values);
    const { changes } = statement.run(...bound);
    if (changes) this.onWrite();
    return changes;
  }

  atomically<Result>(work: () => Result): Result {
    return this.db.inTransaction ? work() : this.db.transaction(work)();
  }

  columns(table: string) {
    let names = this.columnNames.get(table);
    if (!names) {
      names = new Set((this.db.pragma(`table_info(${table})`) as { name: string }[]).map((column) => column.name));
      this.columnNames.set(table, names);
    }
    return names;
  }

  private checked(table: string, row: Row) {
    const names = Object.keys(row);
    for (const name of names) if (!this.columns(table).has(name)) throw new Error(`${table} has no column ${name}`);
    return names;
  }

  insert(table: string, row: Row) {
    const names = this.checked(table, row);
    this.run(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})`, ...Object.values(row));
  }

  update(table: string, id: string, changes: Row) {
    const names = this.checked(table, changes);
    if (names.length)
      this.run(`UPDATE ${table} SET ${names.map((name) => `${name} = ?`).join(', ')} WHERE id = ?`, ...Object.values(changes), id);
  }

  /** A value that lives as long as the file; `make` gives its first one. */
  setting(name: string, make: () => string): string {
    const known = this.get<{ value: string }>('SELECT value FROM settings WHERE name = ?', name);
    if (known) return known.value;
    const value = make();
    this.insert('settings', { name, value });
    return value;
  }

  close() {
    this.db.close();
  }
}
