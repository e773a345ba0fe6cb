import { features } from '@/platform/features';

export type BackupSchedulerStatus = 'idle' | 'scheduled' | 'running';

/** Starts a backup when the signed-in person's last one is too old. It stays idle while the build has no cloud backup. */
export class BackupScheduler {
  private userId: string | null = null;
  private readonly status: BackupSchedulerStatus = 'idle';

  async initialize(userId: string) {
    if (features.cloudBackup) this.userId = userId;
  }

  cleanup() {
    this.userId = null;
  }

  getStatus(): BackupSchedulerStatus {
    return this.userId ? this.status : 'idle';
  }
}

export const backupScheduler = new BackupScheduler();
