import { SCHEMA_VERSION } from '@/data/schema/schema';

export const BACKUP_CONSTANTS = {
  MANIFEST_FILENAME: 'manifest.json',
  ENCRYPTED_DB_FILENAME: 'backup.db.enc',
  BACKUP_ARCHIVE_PREFIX: 'mivra-backup',
  TEMP_DIR_NAME: 'cloud-backup-temp',
  MUTEX_TIMEOUT_MS: 60_000,
  DEBOUNCE_DELAY_MS: 180_000,
  ENCRYPTION_ALGORITHM: 'aes-256-gcm',
  PBKDF2_ITERATIONS: 100_000,
  SALT_LENGTH: 32,
  IV_LENGTH: 12,
  AUTH_TAG_LENGTH: 16,
  /** the key store's entry of the backup key; its salt lies beside it under the same name and "-salt" */
  KEYCHAIN_SERVICE: 'mivra-backup-key',
} as const;

export const BACKUP_PERIOD_MS = { daily: 86_400_000, weekly: 604_800_000, monthly: 2_592_000_000 } as const;
export type BackupFrequency = keyof typeof BACKUP_PERIOD_MS;

export const BACKUP_SCHEMA_VERSION = SCHEMA_VERSION;
