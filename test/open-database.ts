import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { wrapPowerSyncWithDrizzle } from '@powersync/drizzle-driver';
import { PowerSyncDatabase } from '@powersync/node';
import type { Database } from '@/data/power-sync-manager';
import { AppSchema, tables } from '@/data/schema/schema';

/** The client's real database in a folder of its own, as one device of a test has it. */
export async function openDatabase() {
  const dbLocation = await mkdtemp(join(tmpdir(), 'mivra-test-'));
  const powerSync = new PowerSyncDatabase({ schema: AppSchema, database: { dbFilename: 'device.db', dbLocation, readWorkerCount: 1 } });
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
