import type { CommonPowerSyncDatabase } from '@powersync/common';
import { wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { databasePlatform } from '@/platform/storage/database';
import { databaseCopies } from '@/platform/storage/database-copies';
import { joinTabs } from '@/platform/tabs/tab-channel';
import { type PowerSyncInstance, wrap } from './database';
import { emptyDatabase } from './empty-database';
import { AppSchema } from './schema/schema';

const FILENAME = 'powersync-prod.db';

/** SQLite's own words for a file that can't be saved. A file that can't be opened just now isn't one. */
const CORRUPTION = ['file is not a database', 'database disk image is malformed', 'sqlite_notadb'];

const tellRestored = () => events.emit('databaseReinitialized', { keepsSessions: true });

/** Owns the one database instance of the process. */
export class PowerSyncManager {
  private static manager: PowerSyncManager | undefined;
  private instance: PowerSyncInstance | undefined;
  private readonly tabs = joinTabs<'restored'>('database', tellRestored);
  private clearings = 0;
  private isRecovering = false;
  private recoveryAttempted = false;

  static getInstance(): PowerSyncManager {
    PowerSyncManager.manager ??= new PowerSyncManager();
    return PowerSyncManager.manager;
  }

  getPowerSyncInstance(): PowerSyncInstance {
    this.instance ??= this.createPowerSyncInstance();
    return this.instance;
  }

  createPowerSyncInstance(): PowerSyncInstance {
    const powerSync = databasePlatform.open(FILENAME, AppSchema);
    return { powerSync, db: wrap(powerSync) };
  }

  /** @public */
  getDbFilename = () => FILENAME;

  getDbFilePaths() {
    const db = `${databasePlatform.folder()}/${FILENAME}`;
    return { db, wal: `${db}-wal`, shm: `${db}-shm` };
  }

  executeRaw(sql: string, parameters?: unknown[]) {
    return this.getPowerSyncInstance().powerSync.execute(sql, parameters);
  }

  async checkpointWAL() {
    await this.executeRaw('PRAGMA wal_checkpoint(TRUNCATE)');
  }

  /** Writes a compact copy of the whole database. @public */
  async vacuumInto(path: string) {
    await this.executeRaw('VACUUM INTO ?', [path]);
  }

  /**
   * Lets a history from elsewhere be put in force, and tells all windows of it. `proceed` has to be asked until it is, and throws once it
   * mustn't be any more.
   */
  async takeIn(take: (powerSync: CommonPowerSyncDatabase, proceed: () => void) => Promise<void>) {
    const { clearings } = this;
    await take(this.getPowerSyncInstance().powerSync, () => {
      // Somebody has signed out meanwhile, and the history isn't the next person's.
      if (clearings !== this.clearings) throw new Error('The database was cleared.');
    });
    this.tabs.tell('restored');
    tellRestored();
  }

  /** @public */
  async verifyIntegrity(): Promise<boolean> {
    const { array } = await this.executeRaw('PRAGMA integrity_check');
    return array.length === 1 && array[0]?.integrity_check === 'ok';
  }

  /** Copies that nobody has taken out or in before the app ended. */
  async forgetCopies() {
    await this.getPowerSyncInstance().powerSync.waitForReady();
    await databaseCopies.forgetAll();
  }

  /** In bytes, with what is still in the log. */
  async getSize(): Promise<number> {
    const { array } = await this.executeRaw('SELECT page_count * page_size AS size FROM pragma_page_count, pragma_page_size');
    return Number(array[0]?.size ?? 0);
  }

  async getTableStats() {
    const count = async (table: string): Promise<number> => {
      const { array } = await this.executeRaw(`SELECT COUNT(*) as count FROM ${table}`);
      return Number(array[0]?.count ?? 0);
    };
    return {
      messages: await count('messages'),
      conversations: await count('conversations'),
      contacts: await count('contacts'),
      media: await count('message_media'),
    };
  }

  /**
   * Empties the open database, local-only tables and search entries included, so that every handle on it stays good.
   * Deleting the files instead would leave them readable through whoever holds them open.
   */
  async clearInPlace() {
    this.clearings++;
    const { powerSync } = this.getPowerSyncInstance();
    await powerSync.waitForReady();
    const size = await this.getSize();
    await emptyDatabase(powerSync);
    // Whoever signs in next needn't wait for this.
    void databaseCopies.writeOver(size);
  }

  async deleteCorruptedDatabase(): Promise<boolean> {
    try {
      for (const path of Object.values(this.getDbFilePaths())) {
        try {
          await databasePlatform.remove(path);
        } catch (failure) {
          log.warn(`[PowerSyncManager] Failed to delete ${path}:`, failure);
        }
      }
      return true;
    } catch (failure) {
      log.error('[PowerSyncManager] Failed to delete corrupted database:', failure);
      return false;
    }
  }

  isCorruptionError(failure: unknown): boolean {
    if (!(failure instanceof Error)) return false;
    const message = failure.message.toLowerCase();
    return CORRUPTION.some((text) => message.includes(text));
  }

  /** Deletes the files and starts afresh, at most once in a process. */
  async recoverFromCorruption(): Promise<PowerSyncInstance | undefined> {
    if (this.isRecovering) return undefined;
    if (this.recoveryAttempted) {
      log.error('[PowerSyncManager] Recovery already attempted, not retrying');
      return undefined;
    }
    this.isRecovering = true;
    this.recoveryAttempted = true;
    try {
      this.instance = undefined;
      if (!(await this.deleteCorruptedDatabase())) {
        log.error('[PowerSyncManager] Failed to delete corrupted database');
        return undefined;
      }
      await wait(500);
      this.instance = this.createPowerSyncInstance();
      return this.instance;
    } catch (failure) {
      log.error('[PowerSyncManager] Recovery failed:', failure);
      return undefined;
    } finally {
      this.isRecovering = false;
    }
  }

  resetRecoveryState() {
    this.recoveryAttempted = false;
    this.isRecovering = false;
  }

  /** Leaves the sync service and forgets the instance. Who still holds it goes on with the files that it opened. */
  async closePowerSyncInstance() {
    const closing = this.instance;
    if (!closing) return;
    await closing.powerSync.disconnect();
    if (this.instance === closing) this.instance = undefined;
  }

  reset() {
    this.instance = undefined;
    this.resetRecoveryState();
  }
}

export const getPowerSyncInstance = () => PowerSyncManager.getInstance().getPowerSyncInstance();
/** @public */
export const closePowerSyncInstance = () => PowerSyncManager.getInstance().closePowerSyncInstance();
