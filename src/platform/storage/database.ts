import { ANDROID_DATABASE_PATH, IOS_LIBRARY_PATH } from '@op-engineering/op-sqlite';
import { PowerSyncDatabase } from '@powersync/react-native';
import { File } from 'expo-file-system';
import { Platform } from 'react-native';
import type { DatabasePlatform } from './database.types';
import { keepOutOfDeviceBackup } from './device-backup';

const folder = () => String(Platform.OS === 'ios' ? IOS_LIBRARY_PATH : ANDROID_DATABASE_PATH).replace(/\/$/, '');

export const databasePlatform: DatabasePlatform = {
  open(filename, schema) {
    const database = new PowerSyncDatabase({ schema, database: { dbFilename: filename, dbLocation: folder() } });
    const file = `${folder()}/${filename}`;
    // Ignored here: whoever uses the database gets the failure.
    void database.waitForReady().then(
      () => keepOutOfDeviceBackup([file, `${file}-wal`, `${file}-shm`]),
      () => {},
    );
    return database;
  },
  folder,
  async remove(path) {
    const file = new File(`file://${path}`);
    if (file.exists) file.delete();
  },
};
