import { requireOptionalNativeModule } from 'expo';
import { Paths } from 'expo-file-system';
import { log } from '../basics/log';

type DeviceBackup = { exclude(path: string, isFolder: boolean): void };

// Only iOS has it.
const backup = requireOptionalNativeModule<DeviceBackup>('DeviceBackup');

const pathOf = (uri: string) => decodeURIComponent(uri.replace(/^file:\/\//, ''));

/**
 * Messages and keys leave the phone only in the person's own encrypted backup, never in the phone's. Called with the files of each
 * database that was opened; the folder of the key-value stores goes with them.
 */
export function keepOutOfDeviceBackup(files: string[]) {
  if (!backup) return;
  try {
    for (const file of files) backup.exclude(file, false);
    backup.exclude(`${pathOf(Paths.document.uri).replace(/\/$/, '')}/mmkv`, true);
  } catch (failure) {
    log.error("The phone's backup may hold the database:", failure);
  }
}
