import { getTableColumns, getTableName, type InferSelectModel } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';

const fresh = (value: unknown) => (typeof value === 'object' ? structuredClone(value) : value);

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
  const record = (value: (field: keyof Row & string, column: SQLiteColumn) => unknown) =>
    Object.fromEntries(columns.map(([field, column]) => [field, value(field, column)])) as Row;

  return {
    insertSql: `INSERT INTO ${name} (${columns.map(([, { name }]) => name).join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
    insertParameters: (row: Row) => encode(row, columns),
    updateSql: `UPDATE ${name} SET ${changeable.map(([, { name }]) => `${name} = ?`).join(', ')} WHERE id = ?`,
    updateParameters: (row: Row) => [...encode(row, changeable), row['id' as keyof Row]],
    /** The row that an insert makes of a record: absent fields take their column's default. */
    complete: (given: Partial<Row>): Row =>
      record((field, column) => (given[field] === undefined ? fresh(column.default ?? null) : given[field])),
    /** A row as SQLite gives it, under the names of its columns. */
    decode: (stored: Record<string, unknown>): Row =>
      record((_, column) => {
        const value = stored[column.name] ?? null;
        return value === null ? null : column.mapFromDriverValue(value);
      }),
  };
}
