/*
 * Builds the description that travels with a backup, writes it as JSON, reads it back out of an
 * archive and judges whether the backup suits the current user and schema. Reading insists on just
 * a few fields and throws a BackupError when it fails. validateManifest looks closer and returns
 * its findings instead of throwing, so the caller decides what to do with them.
 */
import { device } from '@/platform/app/device';
import { clock } from '@/platform/basics/clock';
import { fileSystem } from '@/platform/disk/file-system';
import { temporaryFiles } from '@/platform/disk/files';
import { archives } from '@/platform/sealed/archive';
import { BACKUP_CONSTANTS, BACKUP_SCHEMA_VERSION } from '../backup-constants';
import { BackupError } from '../backup-error';
import { momentText, sizeText } from '../backup-texts';

const { MANIFEST_FILENAME, TEMP_DIR_NAME } = BACKUP_CONSTANTS;
const DAY = 86_400_000;
const OLD_MS = 30 * DAY;

/** What lies beside the encrypted database. Whoever sees the archive can read it, so nothing in it is secret. */
export type BackupManifest = {
  version: string;
  /**
   * Compared with BACKUP_SCHEMA_VERSION on validation, whereas `version` above is merely checked
   * for being there.
   */
  schemaVersion: string;
  userId: string;
  deviceId: string;
  deviceName: string;
  /**
   * Milliseconds from clock.shared(), the same clock that validateManifest measures the age with.
   */
  createdAt: number;
  /** bytes before and after the encryption */
  databaseSize: number;
  encryptedSize: number;
  isEncrypted: boolean;
  /** False when it was encrypted with the device's own random key: then no other device can open it. */
  hasPassphrase: boolean;
  tableStats: { messages: number; conversations: number; contacts: number; media: number };
};

type Described = Pick<BackupManifest, 'userId' | 'databaseSize' | 'encryptedSize' | 'isEncrypted' | 'hasPassphrase' | 'tableStats'>;

/**
 * The fields are copied one by one, so anything else that the caller's object carries stays out of
 * the readable manifest.
 */
export async function createManifest({ userId, ...described }: Described): Promise<BackupManifest> {
  const deviceId = await device.uniqueId();
  return {
    version: '1.0.0',
    schemaVersion: BACKUP_SCHEMA_VERSION,
    userId,
    deviceId,
    deviceName: device.name(),
    createdAt: clock.shared(),
    databaseSize: described.databaseSize,
    encryptedSize: described.encryptedSize,
    isEncrypted: described.isEncrypted,
    hasPassphrase: described.hasPassphrase,
    tableStats: described.tableStats,
  };
}

/** The folder is one of the working files. */
export async function writeManifestToFile(manifest: BackupManifest, folder: string): Promise<string> {
  const path = `${folder}/${MANIFEST_FILENAME}`;
  await temporaryFiles.writeText(path, JSON.stringify(manifest, null, 2));
  return path;
}

const invalid = (message: string, cause?: unknown) => new BackupError(message, 'MANIFEST_INVALID', cause);

/** Archive and folder are working files. */
export async function readManifest(archive: string, folder: string): Promise<BackupManifest> {
  // The same file is needed in two forms: temporaryFiles takes the path within the temporary
  // folder, archives the full one.
  const path = `${folder}/${MANIFEST_FILENAME}`;
  const root = fileSystem.folders.temporary;
  try {
    const found = await archives.unpack(`${root}/${archive}`, [{ name: MANIFEST_FILENAME, path: `${root}/${path}` }]);
    if (!found.length) throw invalid('Backup archive does not contain a manifest file');
    const manifest = JSON.parse(await temporaryFiles.readText(path));
    // The text `null` is valid JSON, hence the question mark. A missing createdAt passes here and
    // is left to validateManifest.
    if (!manifest?.version || !manifest.userId || !manifest.schemaVersion) throw invalid('Manifest is missing required fields');
    return manifest;
  } catch (failure) {
    // The refusals above are thrown inside this try and must keep their own words; otherwise one
    // would read "Failed to extract manifest: Manifest is missing required fields".
    if (failure instanceof BackupError) throw failure;
    const reason = failure instanceof Error && failure.message ? failure.message : 'Unknown error';
    throw invalid(`Failed to extract manifest: ${reason}`, failure);
  }
}

export async function getManifestFromZip(archive: string): Promise<BackupManifest> {
  const folder = `${TEMP_DIR_NAME}/manifest-${clock.now()}`;
  try {
    // The await matters: without it the finally block would remove the folder while the manifest
    // is still being unpacked and read.
    return await readManifest(archive, folder);
  } finally {
    // A failed removal is swallowed, so that it replaces neither the manifest nor the error that
    // is on its way to the caller.
    await temporaryFiles.remove(folder).catch(() => {});
  }
}

export type ManifestOptions = { allowDifferentUser?: boolean; allowSchemaMismatch?: boolean };
export type ManifestValidation = { isValid: boolean; errors: string[]; warnings: string[]; manifest: BackupManifest | null };

const majorOf = (version: string) => version.split('.')[0];

/**
 * Collects the findings rather than stopping at the first. Errors make the backup invalid,
 * warnings don't. The options turn a foreign user or another major version into a warning, but a
 * missing field stays an error.
 */
export function validateManifest(manifest: BackupManifest, currentUserId: string, options: ManifestOptions = {}): ManifestValidation {
  const errors: string[] = [];
  const warnings: string[] = [];
  const { version, schemaVersion, userId, createdAt } = manifest;
  if (!version) errors.push('Missing manifest version');
  if (!schemaVersion) errors.push('Missing schema version');
  if (!userId) errors.push('Missing user ID');
  if (!createdAt || typeof createdAt !== 'number') errors.push('Invalid or missing creation timestamp');

  if (userId !== currentUserId) {
    if (options.allowDifferentUser) warnings.push(`Backup belongs to different user (${userId}). Proceeding with restore.`);
    else errors.push(`User mismatch: backup belongs to ${userId}, current user is ${currentUserId}`);
  }
  // An empty version has been reported above and isn't compared again. If the current version were
  // 1.2.0, a backup of 1.9.0 would get a warning and one of 2.0.0 an error.
  if (schemaVersion && schemaVersion !== BACKUP_SCHEMA_VERSION) {
    const versions = `backup is ${schemaVersion}, current is ${BACKUP_SCHEMA_VERSION}`;
    if (majorOf(schemaVersion) === majorOf(BACKUP_SCHEMA_VERSION)) warnings.push(`Minor schema version difference: ${versions}`);
    else if (options.allowSchemaMismatch) warnings.push(`Major schema version mismatch: ${versions}`);
    else errors.push(`Incompatible schema version: ${versions}`);
  }
  // A backup of exactly 30 days gets no warning, one of 30 and a half is called 30 days old. A
  // creation time in the future gives a negative age and no warning.
  const age = clock.shared() - createdAt;
  if (age > OLD_MS) warnings.push(`Backup is ${Math.floor(age / DAY)} days old`);
  const isValid = errors.length === 0;
  return { isValid, errors, warnings, manifest: isValid ? manifest : null };
}

/**
 * The size is that of the database before encryption, not of the archive. A device without a name
 * is shown by the first eight characters of its id.
 */
export const formatManifestForDisplay = ({ createdAt, databaseSize, deviceName, deviceId, tableStats }: BackupManifest) => ({
  date: momentText(new Date(createdAt)),
  size: sizeText(databaseSize),
  device: deviceName || deviceId.slice(0, 8),
  stats: `${tableStats.messages} messages, ${tableStats.conversations} conversations`,
});

/** Each device has a passphrase of its own, and may have had others before. */
export function describePassphrase(manifest: BackupManifest): string {
  const { date, device } = formatManifestForDisplay(manifest);
  return `This backup was made with ${device} on ${date}. It opens with the passphrase that was set there at that time.`;
}
