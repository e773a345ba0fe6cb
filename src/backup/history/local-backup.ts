import { readSession } from '@/api/session/session';
import { cleanStored } from '@/chat/clean-incoming';
import { writeCopy } from '@/data/database-copy';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { fileSystem } from '@/platform/disk/file-system';
import { temporaryFiles } from '@/platform/disk/files';
import { pickers } from '@/platform/media/pickers';
import { shareFile } from '@/platform/outside/share-file';
import { archives } from '@/platform/sealed/archive';
import { alerts } from '@/platform/system/alerts';
import { BACKUP_CONSTANTS } from '../backup-constants';
import { BackupError } from '../backup-error';
import type { BackupProgress } from './backup-progress';
import { type Report, takeInHistory } from './take-in-history';
import { aloneWithWorkingFiles } from './working-files';

type Running = { onProgress?: (progress: BackupProgress) => void; signal?: AbortSignal };

/** The name of the database inside the archive, which is its whole format. */
const DATABASE = 'db';

async function withFolder(name: string, use: (folder: string) => Promise<void>) {
  const folder = `${BACKUP_CONSTANTS.TEMP_DIR_NAME}/${name}-${clock.now()}`;
  try {
    await use(`${fileSystem.folders.temporary}/${folder}`);
  } finally {
    await temporaryFiles.remove(folder).catch((failure) => log.warn(`[${name}] cleanup failed`, failure));
  }
}

const ownId = async () => {
  const userId = (await readSession())?.user._id;
  if (!userId) throw new Error('Nobody is signed in.');
  return userId;
};

function stopIfAborted(signal?: AbortSignal) {
  if (signal?.aborted) throw new BackupError('Operation cancelled', 'CANCELLED');
}

/** Hands the person their history as a file that anybody can read. It carries nothing that would open later messages. */
export async function exportBackup({ onProgress, signal }: Running = {}) {
  let complaint = '[backup] file-copy step failed';
  try {
    const userId = await ownId();
    await withFolder('backup', async (folder) => {
      const [database, archive] = [`${folder}/${DATABASE}`, `${folder}/db-export.zip`];
      await aloneWithWorkingFiles(async () => {
        onProgress?.({ status: 'creating_snapshot', progress: 20, currentStep: 'Creating database snapshot...' });
        await writeCopy(getPowerSyncInstance().powerSync, database, userId);
        stopIfAborted(signal);
        complaint = '[backup] zip failed';
        onProgress?.({ status: 'compressing', progress: 70, currentStep: 'Compressing backup...' });
        await archives.pack(archive, [{ name: DATABASE, path: database }], { isCompressed: true });
        await fileSystem.remove(database);
      });
      stopIfAborted(signal);
      onProgress?.({ status: 'completed', progress: 100, currentStep: 'Backup complete' });
      complaint = '[backup] share sheet failed';
      await shareFile({ path: archive, name: 'db-export.zip', mimeType: 'application/zip', title: 'Save chat DB backup' });
    });
  } catch (failure) {
    if (signal?.aborted) return;
    log.error(complaint, failure);
    alerts.show('Export Failed', 'There was an error creating the backup.');
  }
}

async function pick(): Promise<string | undefined> {
  try {
    const [picked] = await pickers.documents({ allowMultiSelection: false });
    return picked?.uri;
  } catch (failure) {
    log.warn('[restore] picker cancelled / failed', failure);
    return undefined;
  }
}

/**
 * Anybody can have written such a file. What waits in it to be sent would leave from here, in this person's name; so would what a device
 * that lacks it asks for, if one of the person's devices were named as its writer.
 */
export function fromOpenFile(row: unknown) {
  const record = cleanStored(row);
  if (!record || record.status === 'sending' || record.status === 'failed') return undefined;
  return { ...record, senderDeviceId: undefined, media: record.media?.filter(({ status }) => status === 'uploaded') };
}

/** Until the file is checked and whole in the database, the present history stays as it is. */
export async function importBackup({ onProgress, signal }: Running = {}) {
  const address = await pick();
  if (!address) return;
  const report: Report = (status, progress, currentStep, more) => onProgress?.({ status, progress, currentStep, ...more });
  try {
    const userId = await ownId();
    await aloneWithWorkingFiles(() =>
      withFolder('restore', async (folder) => {
        const [archive, database] = [`${folder}/picked.zip`, `${folder}/${DATABASE}`];
        report('extracting', 30, 'Extracting backup...');
        await fileSystem.copy(address, archive);
        const found = await archives.unpack(archive, [
          { name: DATABASE, path: database },
          // SQLite looks for the latest changes beside the file.
          { name: `${DATABASE}-wal`, path: `${database}-wal` },
        ]);
        if (!found.includes(DATABASE)) throw new Error('The archive holds no database.');
        await takeInHistory(database, { userId, clean: fromOpenFile, report, proceed: () => stopIfAborted(signal) });
      }),
    );
  } catch (failure) {
    if (signal?.aborted) return;
    log.error('[restore] unzip / overwrite failed', failure);
    const isForeign = failure instanceof BackupError && failure.code === 'USER_MISMATCH';
    const reason = isForeign ? failure.message : 'Failed to extract and restore backup files.';
    return alerts.show('Restore Failed', reason);
  }
  alerts.show('Restore Complete', 'Your backup has been successfully restored.', [{ text: 'OK' }]);
}
