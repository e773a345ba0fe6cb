import type { CommonPowerSyncDatabase } from '@powersync/common';
import { wrapPowerSyncWithDrizzle } from '@powersync/drizzle-driver';
import { tables } from './schema/schema';

export const wrap = (powerSync: CommonPowerSyncDatabase) => wrapPowerSyncWithDrizzle(powerSync as never, { schema: tables });

/** The typed query layer. A query runs only when awaited; inside a transaction use only what the transaction hands out. */
export type Database = ReturnType<typeof wrap>;
/** What a transaction offers too. Inside one, nothing else may be asked. */
export type Queries = Pick<Database, 'select' | 'insert' | 'update' | 'delete' | '$count'>;
export type PowerSyncInstance = { powerSync: CommonPowerSyncDatabase; db: Database };
