import { clock } from '@/platform/basics/clock';
import { newPassphraseKey, type PassphraseKey, storePassphraseKey } from '../backup-encryption';
import { useBackupSettingsStore } from '../backup-settings';
import type { KeyRecoveryService } from './key-recovery-service';

/** From here on this device's backups open with the passphrase. */
export async function keepPassphrase(key: PassphraseKey) {
  await storePassphraseKey(key);
  const { setPassphraseConfigured, setLastPassphraseVerifiedAt } = useBackupSettingsStore.getState();
  setPassphraseConfigured(true);
  setLastPassphraseVerifiedAt(clock.now());
}

/** After a restore: the passphrase that opened it protects the next backups too. */
export async function startBackups(passphrase: string | PassphraseKey) {
  await keepPassphrase(typeof passphrase === 'string' ? await newPassphraseKey(passphrase) : passphrase);
  useBackupSettingsStore.getState().setEnabled(true);
}

/** Puts a new passphrase in force for the keys in the cloud and for this device. When that fails, the former one holds for both. */
export const setUpPassphrase = (recovery: KeyRecoveryService, passphrase: string) => recovery.changePassphrase(passphrase, keepPassphrase);

/** After a restore of the messages alone: should the passphrase be the one in force, this device goes on with that. */
export async function goOnWith(recovery: KeyRecoveryService, passphrase: string) {
  await startBackups((await recovery.findPassphraseKey(passphrase)) ?? passphrase);
}
