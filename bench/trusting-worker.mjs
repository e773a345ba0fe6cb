import { startPowerSyncWorker } from '@powersync/node/worker.js';
import Sqlite from 'better-sqlite3';

/** Lets the client change the list of tables, as the drivers of phones and browsers do. */
class Trusting extends Sqlite {
  constructor(...options) {
    super(...options);
    this.unsafeMode(true);
  }
}

startPowerSyncWorker({ loadBetterSqlite3: async () => Trusting });
