import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PowerSyncDatabase } from '@powersync/node';
import type { DatabasePlatform } from './database.types';

let folder: string | undefined;

export const databasePlatform: DatabasePlatform = {
  open: (filename, schema) =>
    new PowerSyncDatabase({ schema, database: { dbFilename: filename, dbLocation: databasePlatform.folder(), readWorkerCount: 1 } }),
  folder() {
    folder ??= mkdtempSync(join(tmpdir(), 'mivra-'));
    return folder;
  },
  remove: (path) => rm(path, { force: true }),
};
