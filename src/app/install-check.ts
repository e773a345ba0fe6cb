import { deleteAuthToken } from '@/api/session/auth-token';
import { DEVICE_KEY_SERVICES } from '@/api/session/personal-data';
import { removeUserSession } from '@/api/session/session';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { files } from '@/platform/disk/files';
import { secrets } from '@/platform/storage/secrets';

const MARKER = '.install_marker';
const BACKUP_WARNINGS: Record<string, string> = {
  'mivra-backup-key': 'Failed to clear backup key',
  'mivra-backup-key-salt': 'Failed to clear backup salt',
};

/** Recognises the first start of an installation. The system key store outlives the app and may hold what an earlier one left. */
export class DevInstallDetector {
  private static detector: DevInstallDetector | undefined;
  private isNewInstallFlag: boolean | undefined;

  static getInstance(): DevInstallDetector {
    DevInstallDetector.detector ??= new DevInstallDetector();
    return DevInstallDetector.detector;
  }

  async isNewInstall(): Promise<boolean> {
    // Where the key store goes with the app's other data, nothing can be left over. There a missing marker only means that it was lost.
    if (!secrets.outliveApp) return false;
    if (this.isNewInstallFlag !== undefined) return this.isNewInstallFlag;
    try {
      this.isNewInstallFlag = !(await files.exists(MARKER));
      if (this.isNewInstallFlag) await files.writeText(MARKER, String(clock.now()));
    } catch (failure) {
      log.error('[DevInstallDetector] Error checking install marker:', failure);
      this.isNewInstallFlag = false;
    }
    return this.isNewInstallFlag;
  }

  /** From then on the installation is known: the same process may show its screens again, with somebody signed in by then. */
  async handleNewInstall() {
    await this.clearStaleData();
    this.isNewInstallFlag = false;
  }

  /** Each deletion stands alone: one that fails doesn't keep the next from running. */
  async clearStaleData() {
    const attempt = (warning: string, deletion: Promise<unknown>) =>
      deletion.catch((failure) => log.warn(`[DevInstallDetector] ${warning}:`, failure));
    await attempt('Failed to remove auth token', deleteAuthToken());
    await attempt('Failed to remove user session', removeUserSession());
    for (const service of DEVICE_KEY_SERVICES)
      await attempt(BACKUP_WARNINGS[service] ?? `Failed to clear Keychain service ${service}`, secrets.remove(service));
  }

  /** @public */
  async getInstallTimestamp(): Promise<number | undefined> {
    try {
      if (!(await files.exists(MARKER))) return undefined;
      return Number.parseInt(await files.readText(MARKER), 10) || undefined;
    } catch {
      return undefined;
    }
  }
}

export const devInstallDetector = DevInstallDetector.getInstance();
