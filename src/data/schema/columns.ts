import { integer, text } from 'drizzle-orm/sqlite-core';

/** A text or integer column under its stored name; the field of a record is the same name in camelCase. */
export const flag = (name: string) => integer(name, { mode: 'boolean' });
export const json = <Value>(name: string) => text(name, { mode: 'json' }).$type<Value>();
export const key = () => text('id').primaryKey();
