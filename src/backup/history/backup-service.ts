/*
 * Puts an encrypted copy of the message database into a zip archive on the person's cloud drive,
 * takes such archives back in, and lists, checks and deletes them. Backup and restore both go
 * through run, which waits for the shared mutex, reports progress and turns a sign-out, a cancel
 * or an aborted signal into one CANCELLED error. Their steps work on files in a folder that
 * withFolder removes at the end, and between steps they ask checkCancelled. The fields of the
 * service describe the operation that holds the mutex. Archive names carry person, device and
 * time, from which listBackups filters and sorts.
 */
import { writeCopy } from '@/data/database-copy';
import { getPowerSyncInstance, PowerSyncManager } from '@/data/power-sync-manager';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { fileSystem } from '@/platform/disk/file-system';
import { temporaryFiles } from '@/platform/disk/files';
import { cloud } from '@/platform/outside/cloud-drive';
import { archives } from '@/platform/sealed/archive';
import { BACKUP_CONSTANTS } from '../backup-constants';
import { getEncryptionKeyForBackup } from '../backup-encryption';
import { BackupError } from '../backup-error';
import { cloudStorage, ensureCloudAuth, isMissing } from '../cloud-storage';
import { nameMark } from '../name-mark';
import { encryptFile, openWithAny } from '../sealed-backup';
import { backupLogger } from './backup-logger';
import {
  type BackupManifest,
  createManifest,
  describePassphrase,
  getManifestFromZip,
  type ManifestOptions,
  type ManifestValidation,
  readManifest,
  validateManifest,
  writeManifestToFile,
} from './backup-manifest';
import { backupMutex, type Release } from './backup-mutex';
import { type BackupListEntry, type BackupProgress, type BackupResult, BackupStatus, RestoreStatus } from './backup-progress';
import { deviceMark } from './owed-history';
import { type Report, takeInHistory } from './take-in-history';
import { aloneWithWorkingFiles } from './working-files';
import { wrapError } from './wrap-error';

const { TEMP_DIR_NAME, ENCRYPTED_DB_FILENAME, MANIFEST_FILENAME, BACKUP_ARCHIVE_PREFIX } = BACKUP_CONSTANTS;
/**
 * 50 MB that have to stay free beyond what an operation needs itself.
 */
const SPARE_BYTES = 52_428_800;
const MB = 1_048_576;

type Options = {
  onProgress?: (progress: BackupProgress) => void;
  /** Calls off this operation alone, also while it waits for another. */
  signal?: AbortSignal;
};
export type BackupOptions = Options & { passphrase?: string };
export type RestoreOptions = Options &
  ManifestOptions & {
    /** Several are tried one after the other. */
    passphrase?: string | string[];
    /** A later backup has come back before: what the person has removed since stays away. */
    isOlder?: boolean;
  };
/**
 * Unlike an entry of the list, which is made from the name and the drive's own data, this takes a
 * download, as the manifest lies inside the archive.
 */
export type BackupInfo = BackupListEntry & { manifest: BackupManifest };
export type BackupValidation = ManifestValidation & {
  backupPath: string;
  requiresPassphrase: boolean;
  /** says which passphrase: of which device, and from when */
  passphraseNote?: string;
};

const manager = () => PowerSyncManager.getInstance();
/**
 * The file system, the archives and the database want a full path, while temporaryFiles,
 * cloudStorage and encryptFile take one relative to the temporary folder. A path goes through here
 * exactly once, at the call that needs it.
 */
const at = (workingFile: string) => `${fileSystem.folders.temporary}/${workingFile}`;

/** On iOS the archives have a folder of their own; elsewhere they lie in the root. */
const cloudFolder = () => (cloud.provider === 'icloud' ? 'backups' : '');

/**
 * Joins with exactly one slash: '/backups/' and '/a.zip' give 'backups/a.zip'. An empty folder
 * means the root and gives the bare name.
 */
export function joinCloudPath(folder: string, name: string): string {
  const [inside, bare] = [folder.replace(/^\/+|\/+$/g, ''), name.replace(/^\/+/, '')];
  return inside ? `${inside}/${bare}` : bare;
}

/**
 * Has to match what archiveNameOf writes. The groups are the person's mark, the device's mark and
 * the time in milliseconds. The marks are optional as a pair, so a name with only the time matches
 * too and leaves the first two groups undefined.
 */
const NAME = new RegExp(`^${BACKUP_ARCHIVE_PREFIX}-(?:([0-9a-f]{16})-([0-9a-f]{16})-)?(\\d+)\\.zip$`);

/** Says whose it is and which device has made it: a drive may serve several of both. */
const archiveNameOf = async (userId: string, timestamp: number) =>
  `${BACKUP_ARCHIVE_PREFIX}-${nameMark(userId)}-${await deviceMark(userId)}-${timestamp}.zip`;

/** Copies the message history, encrypted, to the person's cloud drive, and brings it back. */
export class PowerSyncBackupService {
  /**
   * One instance for the app: the constructor subscribes to sign-outs and never unsubscribes, and
   * the fields below suit a single running operation.
   */
  private static service: PowerSyncBackupService | undefined;
  /**
   * Set once the mutex is held, not when an operation is asked for. While one waits, this is null
   * or names the one before it.
   */
  private currentOperation: 'backup' | 'restore' | null = null;
  private isCancelled = false;
  private signal: AbortSignal | undefined;

  private constructor() {
    // A sign-out cancels a backup or restore that is under way.
    events.on('token', (token) => token === null && this.cancel());
  }

  static getInstance(): PowerSyncBackupService {
    PowerSyncBackupService.service ??= new PowerSyncBackupService();
    return PowerSyncBackupService.service;
  }

  /**
   * An operation that still waits for the mutex doesn't count.
   */
  isOperationInProgress = () => this.currentOperation !== null;

  /** Takes effect after the current step. */
  cancel() {
    // Without this a call between two operations would be logged and leave a flag behind. An
    // operation that is still waiting isn't reached; for a sign-out it keeps watch itself, in run.
    if (!this.currentOperation) return;
    backupLogger.info(`Cancelling ${this.currentOperation} operation`);
    this.isCancelled = true;
  }

  /**
   * An arrow function, because it is handed on bare to the upload and to takeInHistory and must
   * keep its `this`.
   */
  checkCancelled = () => {
    if (this.isCancelled || this.signal?.aborted) throw new BackupError('Operation cancelled', 'CANCELLED');
  };

  backup = (userId: string, options: BackupOptions = {}): Promise<BackupResult> =>
    this.run('backup', { userId }, options, BackupStatus.PREPARING, async (report) => {
      report(BackupStatus.PREPARING, 3, 'Authenticating with cloud...');
      await ensureCloudAuth();
      report(BackupStatus.PREPARING, 5, 'Checking cloud availability...');
      if (!(await cloudStorage().isAvailable())) {
        const message = 'Cloud storage is not available. Please ensure you are signed into iCloud (iOS) or Google Drive (Android)';
        throw new BackupError(message, 'CLOUD_AUTH_FAILED');
      }
      this.checkCancelled();
      report(BackupStatus.PREPARING, 7, 'Checking disk space...');
      // A database of 100 MB needs 300 MB here, and with the spare 50 MB the check asks for 350
      // MB.
      await this.checkDiskSpace(3 * (await manager().getSize()), 'backup');
      this.checkCancelled();
      // Several devices put theirs side by side, and the newest comes back.
      const timestamp = clock.shared();
      // The same time names the folder and the archive and goes back to the caller, so the result
      // agrees with the date that the list shows later.
      return this.withFolder(`${timestamp}`, (folder) => this.copyToCloud(userId, timestamp, folder, report, options.passphrase));
    });

  /**
   * Each stage removes the file it has used up, so snapshot, encrypted copy and archive don't pile
   * up on the disk. What is left after a failure goes with the folder.
   */
  private async copyToCloud(userId: string, timestamp: number, folder: string, report: Report, passphrase?: string): Promise<BackupResult> {
    const snapshot = `${folder}/snapshot.db`;
    const encrypted = `${folder}/${ENCRYPTED_DB_FILENAME}`;
    const archiveName = await archiveNameOf(userId, timestamp);
    const archive = `${folder}/${archiveName}`;

    report(BackupStatus.CHECKPOINTING, 10, 'Flushing database writes...');
    await manager().checkpointWAL();
    this.checkCancelled();
    report(BackupStatus.CREATING_SNAPSHOT, 20, 'Creating database snapshot...');
    await writeCopy(getPowerSyncInstance().powerSync, at(snapshot), userId);
    this.checkCancelled();
    // Measured now, because the snapshot is gone by the time the manifest is written.
    const databaseSize = (await fileSystem.sizeOf(at(snapshot))) ?? 0;
    const tableStats = await manager().getTableStats();

    report(BackupStatus.ENCRYPTING, 40, 'Encrypting backup...');
    // Whether the key comes from a passphrase ends up in the manifest. A restore reads it there to
    // know if it has to ask for one.
    const { key, salt, isPassphraseDerived } = await getEncryptionKeyForBackup(passphrase);
    const { encryptedSize } = await encryptFile(snapshot, encrypted, key, salt ?? undefined);
    // The snapshot is the one unencrypted file of the backup, so it goes as soon as the encrypted
    // one is there.
    await temporaryFiles.remove(snapshot);
    this.checkCancelled();

    report(BackupStatus.COMPRESSING, 60, 'Creating backup manifest...');
    const described = { userId, databaseSize, encryptedSize, isEncrypted: true, hasPassphrase: isPassphraseDerived, tableStats };
    const manifest = await writeManifestToFile(await createManifest(described), folder);
    this.checkCancelled();
    report(BackupStatus.COMPRESSING, 70, 'Compressing backup...');
    // The manifest lies beside the encrypted database and not in it, so owner, date and need for a
    // passphrase can be read without a key.
    await archives.pack(at(archive), [
      { name: MANIFEST_FILENAME, path: at(manifest) },
      { name: ENCRYPTED_DB_FILENAME, path: at(encrypted) },
    ]);
    await temporaryFiles.remove(encrypted);
    this.checkCancelled();

    report(BackupStatus.UPLOADING, 80, 'Uploading to cloud...');
    const path = joinCloudPath(cloudFolder(), archiveName);
    if (cloudFolder() && !(await cloudStorage().exists(cloudFolder()))) await cloudStorage().createFolder(cloudFolder());
    try {
      // The upload gets the check as well and can stop midway. The second check catches a
      // cancellation that came after the last one inside; both end in the catch, which removes the
      // file from the drive.
      await cloudStorage().upload(path, archive, 'application/zip', this.checkCancelled);
      this.checkCancelled();
    } catch (failure) {
      // Nobody should find half a backup, or one that they have called off, and count on it.
      await cloudStorage()
        .remove(path)
        .catch(() => {});
      // The original failure goes on, even if removing the file has failed as well.
      throw failure;
    }
    const size = (await fileSystem.sizeOf(at(archive))) ?? 0;
    report(BackupStatus.COMPLETED, 100, 'Backup complete');
    return { path, size, timestamp };
  }

  /** Nothing of what the person has is touched before all of the backup is there, opened and checked. */
  restore = (backupPath: string, userId: string, options: RestoreOptions = {}): Promise<void> =>
    this.run('restore', { userId, backupPath }, options, RestoreStatus.DOWNLOADING, async (report) => {
      report(RestoreStatus.DOWNLOADING, 5, 'Authenticating with cloud...');
      await ensureCloudAuth();
      this.checkCancelled();
      report(RestoreStatus.DOWNLOADING, 7, 'Checking disk space...');
      // If the drive tells no size, 0 is assumed and the check asks for the spare 50 MB alone.
      const { size = 0 } = await cloudStorage().stat(backupPath);
      await this.checkDiskSpace(3 * size, 'restore');
      this.checkCancelled();
      await this.withFolder(`restore-${clock.now()}`, (folder) => this.copyFromCloud(backupPath, userId, folder, report, options));
    });

  private async copyFromCloud(backupPath: string, userId: string, folder: string, report: Report, options: RestoreOptions) {
    const [archive, encrypted, restored] = [`${folder}/restore.zip`, `${folder}/${ENCRYPTED_DB_FILENAME}`, `${folder}/restored.db`];
    report(RestoreStatus.DOWNLOADING, 10, 'Downloading backup...');
    await cloudStorage().download(backupPath, archive);
    this.checkCancelled();
    report(RestoreStatus.EXTRACTING, 30, 'Extracting backup...');
    const manifest = await readManifest(archive, folder);
    // Whether the database was in the archive is judged only after the manifest, so that somebody
    // with the wrong backup hears of that first.
    const found = await archives.unpack(at(archive), [{ name: ENCRYPTED_DB_FILENAME, path: at(encrypted) }]);
    await temporaryFiles.remove(archive);
    this.checkCancelled();

    report(RestoreStatus.VALIDATING, 40, 'Validating backup...');
    const { isValid, errors } = validateManifest(manifest, userId, options);
    if (!isValid) {
      // The code stays MANIFEST_INVALID for all reasons. A caller who wants to tell another
      // person's backup from a broken one finds USER_MISMATCH in the cause.
      const cause = manifest.userId !== userId && new BackupError('The backup belongs to somebody else.', 'USER_MISMATCH');
      throw new BackupError(`Invalid backup: ${errors.join(', ')}`, 'MANIFEST_INVALID', cause);
    }
    if (!found.length) throw new BackupError('Invalid backup: the database is missing', 'ARCHIVE_CORRUPTED');
    this.checkCancelled();

    report(RestoreStatus.DECRYPTING, 50, 'Decrypting backup...');
    // Brings all forms to one list and drops empty entries: 'a' gives ['a'], ['a', ''] gives
    // ['a'], and nothing at all gives [].
    const passphrases = [options.passphrase ?? []].flat().filter(Boolean);
    if (manifest.hasPassphrase && !passphrases.length)
      throw new BackupError('This backup requires a passphrase to restore', 'WRONG_PASSPHRASE');
    // Only a wrong passphrase gets the note about device and date, which helps the person to
    // recall the right one. The code is kept, and other failures, such as a damaged file, pass
    // unchanged.
    await openWithAny(encrypted, restored, passphrases).catch((failure) => {
      if (!manifest.hasPassphrase || !(failure instanceof BackupError) || failure.code !== 'WRONG_PASSPHRASE') throw failure;
      throw new BackupError(`${failure.message}. ${describePassphrase(manifest)}`, failure.code, failure);
    });
    await temporaryFiles.remove(encrypted);
    this.checkCancelled();

    // With a different user allowed, the history is taken in as that of the person named in the
    // manifest, otherwise as that of the caller.
    const owner = options.allowDifferentUser ? manifest.userId : userId;
    // Reports and cancellation are passed on, so the last and decisive step can still be called
    // off from within.
    await takeInHistory(at(restored), { userId: owner, isOlder: options.isOlder, report, proceed: this.checkCancelled });
    report(RestoreStatus.COMPLETED, 100, 'Restore complete');
  }

  /**
   * Downloads the archive but opens only the manifest. A backup that doesn't fit comes back with
   * isValid false and its errors, while a failed download is thrown. Whether a passphrase is right
   * can't be learned here.
   */
  async validateBackup(backupPath: string, userId: string, options: ManifestOptions = {}): Promise<BackupValidation> {
    await ensureCloudAuth();
    return this.withFolder(`validate-${clock.now()}`, async (folder) => {
      await cloudStorage().download(backupPath, `${folder}/validate.zip`);
      const manifest = await getManifestFromZip(`${folder}/validate.zip`);
      const { hasPassphrase: requiresPassphrase } = manifest;
      const passphraseNote = requiresPassphrase ? describePassphrase(manifest) : undefined;
      return { ...validateManifest(manifest, userId, options), backupPath, requiresPassphrase, passphraseNote };
    });
  }

  /**
   * The newest comes first. Of somebody else's those are left out that say so, and any of which the drive says nothing just now, unless the
   * list has to be whole.
   */
  async listBackups(userId?: string, isWhole = false): Promise<BackupListEntry[]> {
    try {
      await ensureCloudAuth();
      const folder = cloudFolder();
      if (folder && !(await cloudStorage().exists(folder))) return [];
      // A name without an owner's mark passes, since nothing in it says that it is somebody
      // else's. Whoever restores it learns the owner from the manifest.
      const isTheirs = (name: string) => {
        const owner = NAME.exec(name)?.[1];
        return !owner || !userId || owner === nameMark(userId);
      };
      const names = (await cloudStorage().list(folder)).filter(
        (name) => name.startsWith(BACKUP_ARCHIVE_PREFIX) && name.endsWith('.zip') && isTheirs(name),
      );
      const entries = await Promise.all(names.map((name) => this.describe(name, joinCloudPath(folder, name), isWhole)));
      // Entries that describe has left out are undefined, and flatMap drops them.
      return entries.flatMap((entry) => entry ?? []).sort((a, b) => b.createdAt.getTime() - a.createdAt.getTime());
    } catch (failure) {
      throw wrapError(failure, 'listBackups');
    }
  }

  /**
   * Gives undefined for what doesn't belong in the list, so that one odd file doesn't spoil the
   * rest.
   */
  private async describe(name: string, path: string, isWhole: boolean): Promise<BackupListEntry | undefined> {
    try {
      const { size, createdMs } = await cloudStorage().stat(path);
      // Of an upload that ended with the app some drives keep the name.
      if (size === 0) return undefined;
      const [, , device, time] = NAME.exec(name) ?? [];
      // The time in the name comes first, because it is the one the device gave when it made the
      // backup. The drive's own date stands in if the name doesn't match, and the present time if
      // the drive has none. A size that the drive doesn't tell becomes 0 here, whereas a reported
      // 0 has been sorted out above.
      return { name, path, size: size ?? 0, createdAt: new Date(time ? Number(time) : (createdMs ?? clock.now())), device };
    } catch (failure) {
      backupLogger.warn('Failed to stat backup file', { filename: name, error: String(failure) });
      // A file that has vanished since the listing leaves the list whole without it. Any other
      // failure could hide a backup that exists, so a caller who needs them all gets the error.
      if (isWhole && !isMissing(failure)) throw failure;
      return undefined;
    }
  }

  /** @public */
  async getBackupInfo(path: string): Promise<BackupInfo> {
    await ensureCloudAuth();
    const { size } = await cloudStorage().stat(path);
    return this.withFolder(`info-${clock.now()}`, async (folder) => {
      await cloudStorage().download(path, `${folder}/info.zip`);
      const manifest = await getManifestFromZip(`${folder}/info.zip`);
      const name = path.split('/').at(-1) || 'unknown';
      // If the drive tells no size, that of the encrypted database stands in, which is a little
      // less than the archive's.
      return { name, path, size: size ?? manifest.encryptedSize, createdAt: new Date(manifest.createdAt), manifest };
    });
  }

  async deleteBackup(backupPath: string) {
    try {
      await ensureCloudAuth();
      await cloudStorage().remove(backupPath);
      backupLogger.info('Deleted backup', { backupPath });
    } catch (failure) {
      throw wrapError(failure, 'deleteBackup');
    }
  }

  /** @public */
  hasBackups = () =>
    this.listBackups().then(
      (found) => found.length > 0,
      () => false,
    );

  async checkDiskSpace(requiredBytes: number, operation: string) {
    const need = requiredBytes + SPARE_BYTES;
    // If the free space can't be found out, the operation goes on as if there were enough, rather
    // than being refused on a guess.
    const free = await fileSystem.freeSpace().catch((failure) => {
      backupLogger.warn('Failed to check disk space', { operation, error: String(failure) });
      return Number.POSITIVE_INFINITY;
    });
    if (free >= need) return;
    // Both are rounded up: a need of 52,428,801 bytes reads 51MB, and 1000 free bytes read 1MB.
    const [required, available] = [need, free].map((bytes) => `${Math.ceil(bytes / MB)}MB`);
    const message = `Insufficient disk space for ${operation}. Required: ${required}, Available: ${available}`;
    throw new BackupError(message, 'INSUFFICIENT_STORAGE');
  }

  /**
   * Never throws for a file that can't be removed. It is called from a finally block, where a new
   * error would replace the result or the real failure.
   */
  async cleanupTempFiles(...paths: (string | undefined)[]) {
    for (const path of paths)
      if (path)
        await temporaryFiles
          .remove(path)
          .catch((failure) => backupLogger.warn('Cleanup failed for temp file', { path, error: String(failure) }));
  }

  private async withFolder<Result>(name: string, use: (folder: string) => Promise<Result>): Promise<Result> {
    const folder = `${TEMP_DIR_NAME}/${name}`;
    try {
      // The await matters: without it the finally block would remove the folder while the work in
      // it is still going on.
      return await use(folder);
    } finally {
      await this.cleanupTempFiles(folder);
    }
  }

  /** Every operation ends with one report: completed, failed or cancelled. */
  private async run<Result>(
    operation: 'backup' | 'restore',
    data: Record<string, string>,
    { onProgress, signal }: Options,
    first: BackupProgress['status'],
    work: (report: Report) => Promise<Result>,
  ): Promise<Result> {
    const title = operation === 'backup' ? 'Backup' : 'Restore';
    const startedAt = clock.now();
    const report: Report = (status, progress, currentStep, more) => onProgress?.({ status, progress, currentStep, ...more });
    let release: Release | undefined;
    let hasSignedOut = false;
    // Remembers a sign-out during the wait for the mutex. The listener in the constructor can't
    // help there, as cancel reaches only the current operation.
    const stop = events.on('token', (token) => {
      hasSignedOut ||= token === null;
    });
    backupLogger.startOperation(operation, data);
    try {
      report(first, 0, 'Acquiring lock...');
      release = await backupMutex.acquire(operation);
      this.currentOperation = operation;
      // While this one waited, `cancel` has reached only the one before it.
      this.isCancelled = hasSignedOut;
      this.signal = signal;
      const result = await aloneWithWorkingFiles(() => {
        // Checked first, so an operation that was called off while it waited ends before it
        // touches the drive or the database.
        this.checkCancelled();
        return work(report);
      });
      backupLogger.successOperation(operation, clock.now() - startedAt, data);
      return result;
    } catch (failure) {
      // Before the mutex is held, isCancelled belongs to another operation and says nothing about
      // this one, whereas the signal is its own at any time. Once it is called off, any failure
      // counts as a cancellation, since stopping midway can surface as some other error.
      if ((release && this.isCancelled) || signal?.aborted) {
        report(BackupStatus.CANCELLED, 0, `${title} cancelled`);
        throw new BackupError(`${title} cancelled by user`, 'CANCELLED');
      }
      const error = wrapError(failure, operation);
      backupLogger.failOperation(operation, error, clock.now() - startedAt, data);
      report(BackupStatus.FAILED, 0, `${title} failed`, { error: error.message });
      throw error;
    } finally {
      stop();
      // An operation that never got the mutex must not clear the fields, which may describe the
      // one still running. The mutex is released last, so the next one finds them empty and its
      // own values aren't wiped.
      if (release) {
        this.currentOperation = null;
        this.isCancelled = false;
        this.signal = undefined;
        release();
      }
    }
  }
}

/**
 * Created on import, so the service listens for sign-outs from then on.
 */
export const backupService = PowerSyncBackupService.getInstance();
