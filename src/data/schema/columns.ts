import { customType, integer, text } from 'drizzle-orm/sqlite-core';
import { presentAddress } from '@/platform/disk/present-address';

/** A text or integer column under its stored name; the field of a record is the same name in camelCase. */
export const flag = (name: string) => integer(name, { mode: 'boolean' });
export const json = <Value>(name: string) => text(name, { mode: 'json' }).$type<Value>();
export const key = () => text('id').primaryKey();

/** May name a file of this device, which is read as it is called now. */
export const address = customType<{ data: string; driverData: string }>({ dataType: () => 'text', fromDriver: presentAddress });
