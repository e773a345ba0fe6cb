import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { wrapPowerSyncWithDrizzle } from '@powersync/drizzle-driver';
import { type NodeSQLOpenOptions, PowerSyncDatabase } from '@powersync/node';
import type { Database } from '@/data/database';
import { AppSchema, tables } from '@/data/schema/schema';

/** The client's real database in a folder of its own, as one device of a test has it. */
export async function openDatabase(options: Pick<NodeSQLOpenOptions, 'openWorker'> = {}) {
  const dbLocation = await mkdtemp(join(tmpdir(), 'mivra-test-'));
  // Two open files of one name would take turns at syncing.
  const dbFilename = `${basename(dbLocation)}.db`;
  const powerSync = new PowerSyncDatabase({ schema: AppSchema, database: { dbFilename, dbLocation, readWorkerCount: 1, ...options } });
  await powerSync.init();
  const db: Database = wrapPowerSyncWithDrizzle(powerSync as never, { schema: tables });
  return {
    powerSync,
    db,
    async close() {
      await powerSync.close();
      await rm(dbLocation, { recursive: true });
    },
  };
}
