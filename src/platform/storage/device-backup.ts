import { requireOptionalNativeModule } from 'expo';
import { log } from '../basics/log';
import { storesFolder } from './open-store';

type DeviceBackup = { exclude(path: string, isFolder: boolean): void };

// Only iOS has it.
const backup = requireOptionalNativeModule<DeviceBackup>('DeviceBackup');

/**
 * Messages and keys leave the phone only in the person's own encrypted backup, never in the phone's. Called with the files of each
 * database that was opened; the folder of the key-value stores goes with them. Pictures and files stay in the phone's backup: a phone that is
 * restored from it has them again.
 */
export function keepOutOfDeviceBackup(files: string[]) {
  if (!backup) return;
  try {
    for (const file of files) backup.exclude(file, false);
    backup.exclude(storesFolder, true);
  } catch (failure) {
    log.error("The phone's backup may hold the database:", failure);
  }
}
