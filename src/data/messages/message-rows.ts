import type { LockContext, Transaction } from '@powersync/common';
import { getTableColumns } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import type { Queries } from '../database';
import { rowCodec } from '../row-codec';
import { type Message, messages } from '../schema/messages';
import { rowsOf } from '../search/search-index';

const columns = Object.entries(getTableColumns(messages)) as [keyof Message, SQLiteColumn][];
const changeable = columns.filter(([field]) => field !== 'id');
const codec = rowCodec(messages);
const rows = rowsOf('messages');

/** What stands in columns of lists, records, flags and counts while there is nothing in them. */
const BLANK = columns.flatMap(([, column]): [string, unknown][] => {
  const stored = column.default === undefined ? null : column.mapToDriverValue(column.default);
  return stored === 0 || stored === '[]' || stored === '{}' ? [[column.name, stored]] : [];
});
const blankOf = new Map(BLANK);

function decode(stored: Record<string, unknown>): Message {
  for (const [name, value] of BLANK) stored[name] ??= value;
  return codec.decode(stored);
}

const named = new Map(columns.map(([field, column]) => [column.name, { field, column }]));

/** Only what the row says of the message: most columns of most messages are blank. */
function parseGiven({ id, data }: Stored) {
  const given: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(JSON.parse(data))) {
    const known = value === null ? undefined : named.get(name);
    if (known) given[known.field] = known.column.mapFromDriverValue(value);
  }
  return Object.assign(given as Partial<Message>, { id });
}

/** Under the names of the columns. What is blank is left out of a whole row, and taken away by a change. */
function textOf(given: Partial<Message>, isChange = false) {
  const stored: Record<string, unknown> = {};
  for (const [field, column] of changeable) {
    const value = given[field];
    if (value === undefined) continue;
    const written = value === null ? null : column.mapToDriverValue(value);
    const isBlank = written === null || written === blankOf.get(column.name);
    if (!isBlank) stored[column.name] = written;
    else if (isChange) stored[column.name] = null;
  }
  return JSON.stringify(stored);
}

/**
 * Messages as their table keeps them. There may be a million, so they are written past its view, which would put down each column by its
 * name: that is more than most texts. Blank columns take no room; whoever reads them through the view or the query layer finds null.
 */
export const messageRows = {
  complete: codec.complete,
  decode,
  parse: ({ id, data }: Stored) => decode(Object.assign(JSON.parse(data), { id })),
  parseGiven,
  insertSql: `INSERT INTO ${rows}(id, data) VALUES (?, ?)`,
  insertParameters: (row: Message) => [row.id, textOf(row)],
  /** Many at once. With a statement for each, the search index would write what it holds to the disk after every message. */
  insertAllSql: `INSERT INTO ${rows}(id, data) SELECT value ->> '$[0]', value ->> '$[1]' FROM json_each(?)`,
  insertAllParameters: (all: Message[]) => [JSON.stringify(all.map(messageRows.insertParameters))],
  replaceSql: `UPDATE ${rows} SET data = ? WHERE id = ?`,
  replaceParameters: (row: Message) => [textOf(row), row.id],
  /** More conditions on the message `m` may follow. */
  changeSql: `UPDATE ${rows} AS m SET data = json_patch(data, ?) WHERE id = ?`,
  changeParameters: ({ id, ...changes }: Partial<Message> & { id: string }) => [textOf(changes, true), id],
};

type Stored = { id: string; data: string };

/** Changes the messages `m` that the condition names, and gives them as they are then. */
export async function changeMessages(tx: Pick<LockContext, 'getAll'>, changes: Partial<Message>, where: string, parameters: unknown[]) {
  const sql = `UPDATE ${rows} AS m SET data = json_patch(data, ?) WHERE ${where} RETURNING id, data`;
  return (await tx.getAll<Stored>(sql, [textOf(changes, true), ...parameters])).map(messageRows.parse);
}

type Context = { useWriteContext<Result>(use: (context: LockContext) => Promise<Result>): Promise<Result> };

/** The typed layer keeps to itself what its statements run on. Ours are texts already: making them anew costs more than running them. */
export const within = <Result>(queries: Queries, use: (tx: Transaction) => Promise<Result>) =>
  (queries as unknown as { session: { contextProvider: Context } }).session.contextProvider.useWriteContext((tx) => use(tx as Transaction));
