import { type Column, type SQL, sql } from 'drizzle-orm';

/** The column holds one of the values. However long the list, it takes one of the few parameters that a statement may have. */
export const oneOf = (column: Column | SQL, values: string[]): SQL =>
  sql`${column} in (select value from json_each(${JSON.stringify(values)}))`;
