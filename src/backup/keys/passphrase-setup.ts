import { clock } from '@/platform/basics/clock';
import { storePassphraseDerivedKey } from '../backup-encryption';
import { useBackupSettingsStore } from '../backup-settings';
import type { KeyRecoveryService } from './key-recovery-service';

/** From here on this device's backups open with the passphrase. */
export async function keepPassphrase(passphrase: string) {
  await storePassphraseDerivedKey(passphrase);
  const { setPassphraseConfigured, setLastPassphraseVerifiedAt } = useBackupSettingsStore.getState();
  setPassphraseConfigured(true);
  setLastPassphraseVerifiedAt(clock.now());
}

/** After a restore: the passphrase that opened it protects the next backups too. */
export async function startBackups(passphrase: string) {
  await keepPassphrase(passphrase);
  useBackupSettingsStore.getState().setEnabled(true);
}

/** Puts a new passphrase in force for the keys in the cloud and for this device. When that fails, the former one holds for both. */
export async function setUpPassphrase(recovery: KeyRecoveryService, passphrase: string) {
  await recovery.backupKeysToCloud(passphrase);
  try {
    await keepPassphrase(passphrase);
  } catch (failure) {
    await recovery.autoBackupIfConfigured();
    throw failure;
  }
}
