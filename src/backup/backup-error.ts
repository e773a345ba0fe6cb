/**
 * Lists the codes of backup failures once and derives from that list a type, an object of the same
 * name and the error that carries one of them.
 */
const CODES = [
  'MUTEX_TIMEOUT',
  'MUTEX_ALREADY_LOCKED',
  'DATABASE_BUSY',
  'CHECKPOINT_FAILED',
  'SNAPSHOT_FAILED',
  'ENCRYPTION_FAILED',
  'DECRYPTION_FAILED',
  'WRONG_PASSPHRASE',
  'COMPRESSION_FAILED',
  'UPLOAD_FAILED',
  'DOWNLOAD_FAILED',
  'NETWORK_ERROR',
  'CLOUD_AUTH_FAILED',
  'CLOUD_UNAVAILABLE',
  'ICLOUD_NOT_CONFIGURED',
  'INSUFFICIENT_STORAGE',
  'MANIFEST_INVALID',
  'SCHEMA_MISMATCH',
  'USER_MISMATCH',
  'INTEGRITY_CHECK_FAILED',
  'FILE_NOT_FOUND',
  'PERMISSION_DENIED',
  'CANCELLED',
  'UNKNOWN',
  'DATABASE_CORRUPTED',
  'ARCHIVE_CORRUPTED',
  'KEYCHAIN_ERROR',
] as const;

/**
 * Because of `as const` this is the union of the listed names, so a code added to the list is
 * known to type and object alike.
 */
export type BackupErrorCode = (typeof CODES)[number];

/** Every code under its own name: `BackupErrorCode.WRONG_PASSPHRASE`. */
export const BackupErrorCode = Object.fromEntries(CODES.map((code) => [code, code])) as { readonly [Code in BackupErrorCode]: Code };

/** The one error of database backup and restore. People read its message. */
export class BackupError extends Error {
  override readonly name = 'BackupError';

  constructor(
    message: string,
    readonly code: BackupErrorCode,
    override readonly cause?: unknown,
  ) {
    super(message);
  }
}
