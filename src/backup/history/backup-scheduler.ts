import { appState } from '@/platform/app/app-state';
import type { AppStateName } from '@/platform/app/app-state.types';
import { clock, growingPause, wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { features } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { exclusively } from '@/platform/tabs/exclusively';
import { BACKUP_CONSTANTS, BACKUP_PERIOD_MS, type BackupFrequency } from '../backup-constants';
import { BackupError } from '../backup-error';
import { getBackupSettings, updateLastBackupInfo, useBackupSettingsStore } from '../backup-settings';
import { ensureCloudAuth } from '../cloud-storage';
import { backupMutex } from './backup-mutex';
import { loadBackupService } from './load-backup-service';
import { isHistoryOwed } from './owed-history';

export type BackupService = {
  isOperationInProgress(): boolean;
  backup(userId: string): Promise<{ timestamp: number; size: number }>;
};

const FOREGROUND_DELAY_MS = 5000;
const LONGEST_DELAY_MS = 3 * 3_600_000;
/** Another tab sees what this one has stored only after a moment, even though it waited for the lock. */
const SETTLING_MS = 1000;

/** Starts a backup when the signed-in person wants them and the last one is too old. Without a service it stays idle. */
export class BackupScheduler {
  private status: 'idle' | 'scheduled' | 'running' = 'idle';
  private debounceTimer: ReturnType<typeof setTimeout> | undefined;
  private scheduledAt = 0;
  /** What is left of the delay. It adds up over several visits: whoever never stays for the whole of it would never get a backup. */
  private delayMs: number = BACKUP_CONSTANTS.DEBOUNCE_DELAY_MS;
  /** in a row: into a full drive the whole history would go up again every three minutes */
  private failures = 0;
  private stopAppStateListener: (() => void) | undefined;

  constructor(private readonly service: BackupService | null) {}

  async initialize(userId: string) {
    await useBackupSettingsStore.getState().initializeForUser(userId);
    // Somebody who signed out meanwhile is no longer the one whose settings are loaded.
    if (getBackupSettings().userId !== userId) return;
    this.startAppStateListener();
    this.scheduleBackupIfDue();
  }

  cleanup() {
    this.cancelScheduledBackup();
    this.failures = 0;
    this.delayMs = BACKUP_CONSTANTS.DEBOUNCE_DELAY_MS;
    this.stopAppStateListener?.();
    this.stopAppStateListener = undefined;
    useBackupSettingsStore.getState().clearForUser();
  }

  getStatus = () => this.status;

  isBackupDue(lastBackupAt: number | null, frequency: BackupFrequency): boolean {
    // A clock that was a year ahead at the last backup must not keep the next one away for a year.
    return lastBackupAt === null || Math.abs(clock.shared() - lastBackupAt) >= BACKUP_PERIOD_MS[frequency];
  }

  scheduleBackupIfDue({ force = false } = {}) {
    const { enabled, userId, lastBackupAt, frequency } = getBackupSettings();
    if (!this.service || !enabled || !userId || this.status !== 'idle' || this.service.isOperationInProgress()) return;
    if (!force && !this.isBackupDue(lastBackupAt, frequency)) return;
    this.scheduleWithDebounce(userId, force);
  }

  private scheduleWithDebounce(userId: string, isForced: boolean) {
    this.status = 'scheduled';
    this.scheduledAt = clock.now();
    this.debounceTimer = setTimeout(() => void this.executeBackup(userId, isForced), this.delayMs);
  }

  /** A running backup goes on. */
  cancelScheduledBackup() {
    clearTimeout(this.debounceTimer);
    if (this.status !== 'scheduled') return;
    this.status = 'idle';
    const waitedMs = clock.now() - this.scheduledAt;
    this.delayMs = Math.max(0, this.delayMs - Math.max(0, waitedMs));
  }

  /** Tabs take turns, and each reads the settings anew: only the first makes the backup that is due. */
  private async executeBackup(userId: string, isForced: boolean) {
    this.status = 'running';
    try {
      await exclusively('automatic backup', async () => {
        await wait(SETTLING_MS);
        if (getBackupSettings().userId === userId) await useBackupSettingsStore.getState().initializeForUser(userId);
        const { enabled, lastBackupAt, frequency } = getBackupSettings();
        if (!enabled || !(isForced || this.isBackupDue(lastBackupAt, frequency)) || (await isHistoryOwed(userId))) return;
        const result = await this.service?.backup(userId);
        if (result && getBackupSettings().userId === userId) updateLastBackupInfo(result.timestamp, result.size);
      });
      this.failures = 0;
    } catch (failure) {
      log.error('[BackupScheduler] Scheduled backup failed:', failure);
      if (!this.failures && failure instanceof BackupError && failure.code === 'INSUFFICIENT_STORAGE')
        events.emit('toast', `Your messages were not backed up. ${failure.message}`);
      this.failures++;
    } finally {
      this.delayMs = growingPause(this.failures, BACKUP_CONSTANTS.DEBOUNCE_DELAY_MS, LONGEST_DELAY_MS);
      this.status = 'idle';
    }
  }

  private startAppStateListener() {
    this.stopAppStateListener ??= appState.onChange((state) => this.handleAppStateChange(state));
  }

  private handleAppStateChange(state: AppStateName) {
    if (state === 'active') setTimeout(() => this.scheduleBackupIfDue(), FOREGROUND_DELAY_MS);
    if (state === 'background') this.cancelScheduledBackup();
  }
}

/** What a backup needs is loaded with the first one. */
const service: BackupService = {
  isOperationInProgress: backupMutex.isLocked,
  async backup(userId) {
    await ensureCloudAuth({ isQuiet: true });
    return (await loadBackupService()).backup(userId);
  },
};

export const backupScheduler = new BackupScheduler(features.cloudBackup ? service : null);
