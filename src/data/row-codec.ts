import { getTableColumns, getTableName, type InferSelectModel } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';

/** Defaults are shared by all rows, so a list or record among them is given out as a copy. */
const fresh = (value: unknown) => (Array.isArray(value) ? [...value] : value && typeof value === 'object' ? { ...value } : value);

/** What the server sends lies in its rows as it came: a text may be a number there, or a list. */
const asText = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value) : String(value));

/**
 * Reads and writes whole rows of one table without the query layer, which costs far more than SQLite itself when there are
 * thousands of them.
 */
export function rowCodec<Table extends SQLiteTable>(table: Table) {
  type Row = InferSelectModel<Table>;
  const name = getTableName(table);
  const columns = Object.entries(getTableColumns(table)) as [keyof Row & string, SQLiteColumn][];
  const changeable = columns.filter(([field]) => field !== 'id');

  const encode = (row: Row, among: typeof columns) =>
    among.map(([field, column]) => (row[field] === null ? null : column.mapToDriverValue(row[field])));

  /** A row as SQLite gives it, under the names of its columns. */
  function decode(stored: Record<string, unknown>): Row {
    const row: Record<string, unknown> = {};
    for (const [field, column] of columns) {
      const value = stored[column.name] ?? null;
      if (value === null) row[field] = null;
      else if (column.dataType === 'string' && typeof value !== 'string') row[field] = asText(value);
      else row[field] = column.mapFromDriverValue(value);
    }
    return row as Row;
  }

  return {
    insertSql: `INSERT INTO ${name} (${columns.map(([, { name }]) => name).join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
    insertParameters: (row: Row) => encode(row, columns),
    updateSql: `UPDATE ${name} SET ${changeable.map(([, { name }]) => `${name} = ?`).join(', ')} WHERE id = ?`,
    updateParameters: (row: Row) => [...encode(row, changeable), row['id' as keyof Row]],
    /** The row that an insert makes of a record: absent fields take their column's default. */
    complete(given: Partial<Row>): Row {
      const row: Record<string, unknown> = {};
      for (const [field, column] of columns) row[field] = given[field] === undefined ? fresh(column.default ?? null) : given[field];
      return row as Row;
    },
    decode,
    /** All columns in one text, the id among them. */
    text: (row: Row): string => JSON.stringify(Object.fromEntries(encode(row, columns).map((value, at) => [columns[at]?.[1].name, value]))),
    /** A row as the sync client keeps it: all its columns in one text. */
    parse: ({ id, data }: { id: string; data: string }): Row => decode(Object.assign(JSON.parse(data), { id })),
  };
}
