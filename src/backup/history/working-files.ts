import { PowerSyncManager } from '@/data/power-sync-manager';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { fileSystem } from '@/platform/disk/file-system';
import { temporaryFiles } from '@/platform/disk/files';
import { exclusively } from '@/platform/tabs/exclusively';
import { BACKUP_CONSTANTS } from '../backup-constants';

/** One backup or restore at a time, in whichever window it was started. */
export const aloneWithWorkingFiles = <Result>(task: () => Promise<Result>) => exclusively('backup', task);

const startedAt = clock.now();

/** Removes the working files of a backup or restore that ended with the app: they may hold the whole history unencrypted. */
export const removeLeftovers = () =>
  aloneWithWorkingFiles(async () => {
    await temporaryFiles.remove(BACKUP_CONSTANTS.TEMP_DIR_NAME);
    for (const { name } of await fileSystem.list(fileSystem.folders.temporary)) {
      const [, time] = /^(?:e2e-backup|e2e-restore|signal-keys)-(\d+)\.enc$/.exec(name) ?? [];
      if (time && Number(time) < startedAt) await temporaryFiles.remove(name);
    }
    await PowerSyncManager.getInstance().forgetCopies();
  }).catch((failure) => log.warn('[Backup] Leftovers stay until the next start:', failure));
