import { eq } from 'drizzle-orm';
import { SIGNAL_KEYCHAIN } from '@/crypto/constants';
import { E2EError } from '@/crypto/e2e-error';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { finishKeyReplacement } from '@/crypto/keys/key-set';
import type { Database } from '@/data/database';
import { signalIdentity, signalPrekeys, signalSignedPrekey } from '@/data/schema/keys';
import { clock, withinTime } from '@/platform/basics/clock';
import { features } from '@/platform/basics/features';
import { log, reasonOf } from '@/platform/basics/log';
import { isOutOfRoom } from '@/platform/disk/no-room';
import { secrets } from '@/platform/storage/secrets';
import { getPassphraseKey, newPassphraseKey, type PassphraseKey } from '../backup-encryption';
import { ensureCloudAuth, NoCloudDrive } from '../cloud-storage';
import { BUILT_ON_KEYS, KeyBackupService } from './key-backup-service';
import { KeyCopies, type NotOpened } from './key-copies';

const DAY = 86_400_000;

/** So long the drive may take to say what is in it. */
const LOOKING_MS = 20_000;

/** How the two halves of the keys stand to each other: private ones in the key store, public ones in the database. */
export const KeyIntegrityStatus = {
  VALID: 'valid',
  NONE: 'none',
  KEYCHAIN_ONLY: 'keychain_only',
  SQLITE_ONLY: 'sqlite_only',
  MISMATCH: 'mismatch',
} as const;
export type KeyIntegrityStatus = (typeof KeyIntegrityStatus)[keyof typeof KeyIntegrityStatus];

export type KeyIntegrityReport = {
  status: KeyIntegrityStatus;
  details: {
    hasKeychainIdentity: boolean;
    hasKeychainPrekeys: boolean;
    hasKeychainSignedPrekey: boolean;
    hasSqliteIdentity: boolean;
    sqlitePrekeyCount: number;
    sqliteSignedPrekeyCount: number;
  };
};

export type CloudBackupStatus = {
  exists: boolean;
  /** The drive didn't say: there may be a copy. */
  isUnknown?: boolean;
};

export type KeyRecoveryResult = {
  status: 'valid' | 'restored' | 'regenerated' | 'failed';
  /** sessions and sender keys are gone */
  sessionsReset: boolean;
  message: string;
  /** The drive is to blame, not the passphrase. */
  isCloudSilent?: boolean;
  /** what has opened the restored keys */
  passphraseKey?: PassphraseKey;
  error?: E2EError;
};

/** 'changed' when another of the person's devices has put another passphrase in force. */
export type CopyState = 'current' | 'changed' | 'unprotected' | 'unknown';
type InTurn = <Result>(task: () => Promise<Result>) => Promise<Result>;

const unchanged = (status: 'valid' | 'failed', message: string): KeyRecoveryResult => ({ status, sessionsReset: false, message });
const asError = (failure: unknown) => (failure instanceof Error ? failure : undefined);

function notBackedUp(failure: unknown): E2EError {
  log.error('[KeyRecoveryService] Failed to backup keys to cloud:', failure);
  const why = isOutOfRoom(failure) ? `: ${reasonOf(failure)}` : '';
  return new E2EError(`Failed to backup keys to cloud${why}`, 'BACKUP_FAILED', asError(failure));
}

/** A damaged map of private keys is as good as a missing one. */
function isJson(text: string | null): boolean {
  try {
    return text !== null && JSON.parse(text) !== null;
  } catch {
    return false;
  }
}

/** Finds out whether this device's keys are whole, and brings them back from the person's cloud drive or makes new ones. */
export class KeyRecoveryService {
  private readonly backup: KeyBackupService;
  private readonly copies: KeyCopies;
  private readonly generation: KeyGenerationService;

  constructor(private readonly db: Database) {
    this.backup = new KeyBackupService(db);
    this.copies = new KeyCopies(this.backup);
    this.generation = new KeyGenerationService(db);
  }

  /** Fails when key store or database can't be read. Taken for missing keys, that would cost the person their identity. */
  async getKeyIntegrityStatus(): Promise<KeyIntegrityReport> {
    await finishKeyReplacement(this.db);
    const preKeys = await secrets.read(SIGNAL_KEYCHAIN.PREKEYS);
    const signedPreKeys = await secrets.read(SIGNAL_KEYCHAIN.SIGNED_PREKEY);
    const details = {
      hasKeychainIdentity: await this.hasKeychainKey(SIGNAL_KEYCHAIN.IDENTITY_KEY),
      hasKeychainPrekeys: preKeys !== null,
      hasKeychainSignedPrekey: signedPreKeys !== null,
      hasSqliteIdentity: (await this.localIdentity()) !== undefined,
      sqlitePrekeyCount: await this.db.$count(signalPrekeys),
      sqliteSignedPrekeyCount: await this.db.$count(signalSignedPrekey),
    };
    const inKeyStore = details.hasKeychainIdentity || details.hasKeychainPrekeys || details.hasKeychainSignedPrekey;
    const inDatabase = details.hasSqliteIdentity || details.sqlitePrekeyCount > 0 || details.sqliteSignedPrekeyCount > 0;
    const decide = async (): Promise<KeyIntegrityStatus> => {
      if (!inKeyStore && !inDatabase) return 'none';
      if (!inDatabase) return 'keychain_only';
      if (!inKeyStore) return 'sqlite_only';
      const isComplete = isJson(preKeys) && isJson(signedPreKeys) && details.sqlitePrekeyCount > 0 && details.sqliteSignedPrekeyCount > 0;
      return isComplete && (await this.verifyKeysMatch()) ? 'valid' : 'mismatch';
    };
    return { status: await decide(), details };
  }

  async getCloudBackupStatus(): Promise<CloudBackupStatus> {
    try {
      return await this.findCloudBackup();
    } catch (failure) {
      log.warn('[KeyRecoveryService] Failed to check cloud backup status:', failure);
      return failure instanceof NoCloudDrive ? { exists: false } : { exists: false, isUnknown: true };
    }
  }

  /** @public */
  async backupKeysToCloud(passphrase?: string) {
    try {
      await ensureCloudAuth();
      const key = passphrase ? await newPassphraseKey(passphrase) : await getPassphraseKey();
      if (!key) throw new E2EError('No stored passphrase key found. Please configure backup passphrase first.', 'BACKUP_FAILED');
      await this.copies.upload(await this.copies.seal(key));
    } catch (failure) {
      throw notBackedUp(failure);
    }
  }

  /** Puts a new passphrase in force for the keys in the cloud and, by `keep`, for this device. When that fails, the former one holds for both. */
  async changePassphrase(passphrase: string, keep: (key: PassphraseKey) => Promise<unknown>) {
    try {
      await ensureCloudAuth();
      await this.copies.changePassphrase(passphrase, keep);
    } catch (failure) {
      throw notBackedUp(failure);
    }
  }

  /** What the passphrase opens the copy in the cloud with. Fails when that isn't known just now. */
  async findPassphraseKey(passphrase: string): Promise<PassphraseKey | undefined> {
    await ensureCloudAuth();
    const opened = await this.copies.open(passphrase);
    if (opened === 'silent') throw new E2EError('The cloud drive does not answer', 'BACKUP_FAILED');
    return typeof opened === 'string' ? undefined : opened.passphraseKey;
  }

  /** Whether the cloud copy is in place. @public */
  restoreKeysFromCloud = async (passphrase: string): Promise<boolean> => typeof (await this.fetchKeys(passphrase)) !== 'string';

  /** A wrong passphrase or a lost connection leaves every key alone. */
  private async fetchKeys(passphrase: string): Promise<PassphraseKey | NotOpened> {
    try {
      await ensureCloudAuth();
      const opened = await this.copies.open(passphrase);
      if (typeof opened === 'string') return opened;
      await this.backup.importKeys(opened.keys);
      return opened.passphraseKey;
    } catch (failure) {
      log.warn('[KeyRecoveryService] Failed to restore keys from cloud:', failure);
      return failure instanceof E2EError ? 'refused' : 'silent';
    }
  }

  /** Keys that don't fit are replaced only by the cloud copy, or when the person wants to start afresh. */
  async checkAndRecoverKeys(options: { passphrase?: string; forceRegenerate?: boolean } = {}): Promise<KeyRecoveryResult> {
    try {
      const { status, details } = await this.getKeyIntegrityStatus();
      if (status === 'valid') return unchanged('valid', 'E2E keys are valid and in sync');
      if (status !== 'none') log.warn(`[KeyRecoveryService] Key mismatch detected: ${JSON.stringify({ status, details })}`);
      if (!options.forceRegenerate) return await this.recover(status, options.passphrase);
    } catch (failure) {
      log.error('[KeyRecoveryService] Key recovery failed:', failure);
      const error = new E2EError('Key recovery failed', 'RESTORE_FAILED', asError(failure));
      return { ...unchanged('failed', 'Key recovery failed'), error };
    }
    return this.regenerateKeys();
  }

  async regenerateKeys(): Promise<KeyRecoveryResult> {
    try {
      await this.generation.generateInitialKeys(BUILT_ON_KEYS);
    } catch (failure) {
      throw new E2EError('Failed to regenerate keys', 'RESTORE_FAILED', asError(failure));
    }
    return {
      status: 'regenerated',
      sessionsReset: true,
      message: 'E2E keys regenerated. You may need to verify safety numbers with your contacts.',
    };
  }

  hasKeychainKey = async (service: string): Promise<boolean> => (await secrets.read(service)) !== null;

  async verifyKeysMatch(): Promise<boolean> {
    const entry = await secrets.read(SIGNAL_KEYCHAIN.IDENTITY_KEY);
    const row = await this.localIdentity();
    if (!entry || !row) return false;
    try {
      return JSON.parse(entry).pubKey === row.identityKeyPublic;
    } catch (failure) {
      log.warn('[KeyRecoveryService] Failed to verify keys match:', failure);
      return false;
    }
  }

  /** @public */
  async deleteCloudBackup() {
    try {
      await ensureCloudAuth();
      await this.copies.removeAll();
    } catch (failure) {
      log.warn('[KeyRecoveryService] Failed to delete cloud backup:', failure);
    }
  }

  /** @public */
  async getKeyStatusSummary() {
    const { status } = await this.getKeyIntegrityStatus();
    const { exists } = await this.getCloudBackupStatus();
    const changedAt = exists ? await this.copies.changedAt() : null;
    return {
      integrityStatus: status,
      hasCloudBackup: exists,
      cloudBackupAge: changedAt ? Math.floor((clock.now() - changedAt.getTime()) / DAY) : undefined,
      needsRecovery: status !== 'valid' && (status !== 'none' || exists),
      hasStoredPassphraseKey: await this.backup.hasStoredPassphraseKey(),
    };
  }

  isPassphraseConfigured = () => this.backup.hasStoredPassphraseKey();

  /** @public */
  autoBackupIfConfigured = async (): Promise<boolean> => (await this.updateCopy(true)) === 'current';

  /**
   * Opens nothing on the screen, and never fails. The keys are read within `inTurn`; the drive may take as long as it likes, and nobody waits
   * for it.
   */
  async updateCopy(hasChanged: boolean, inTurn: InTurn = (task) => task()): Promise<CopyState> {
    try {
      if (!(await this.isPassphraseConfigured()) && !(await this.copies.isChanging())) return 'unprotected';
      await ensureCloudAuth({ isQuiet: true });
      return await this.copies.update(hasChanged, (key) => inTurn(() => this.copies.seal(key)));
    } catch (failure) {
      log.warn('[KeyRecoveryService] Auto-backup failed:', failure);
      return 'unknown';
    }
  }

  private async recover(status: KeyIntegrityStatus, passphrase?: string): Promise<KeyRecoveryResult> {
    const failed = unchanged('failed', 'Failed to restore E2E keys from cloud backup');
    const ready = unchanged('valid', 'No existing keys - ready for initial registration');
    if (!passphrase) return status === 'none' ? ready : failed;
    const passphraseKey = await this.fetchKeys(passphrase);
    if (passphraseKey === 'none' && status === 'none') return ready;
    if (typeof passphraseKey === 'string') return { ...failed, isCloudSilent: passphraseKey === 'silent' };
    if ((await this.getKeyIntegrityStatus()).status !== 'valid') return failed;
    const message = 'E2E keys restored from cloud backup';
    const told = status === 'none' ? message : `${message} with fresh session reset`;
    return { status: 'restored', sessionsReset: true, message: told, passphraseKey };
  }

  private async findCloudBackup(): Promise<CloudBackupStatus> {
    if (!features.cloudBackup) return { exists: false };
    // Here the person may have an account to choose, in their own time.
    await ensureCloudAuth();
    const found = await withinTime(this.copies.find(), LOOKING_MS, 'The cloud drive takes too long to answer.');
    return { exists: found.length > 0 };
  }

  private async localIdentity() {
    const [row] = await this.db.select().from(signalIdentity).where(eq(signalIdentity.id, 'local')).limit(1);
    return row;
  }
}
