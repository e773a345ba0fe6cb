import type { CommonPowerSyncDatabase, Schema } from '@powersync/common';

export type DatabasePlatform = {
  /** Opens the file, creating it when there is none. */
  open(filename: string, schema: Schema): CommonPowerSyncDatabase;
  /** the folder that the files lie in, without a slash at its end */
  folder(): string;
  /** Deletes one file of a database; a missing one is no failure. */
  remove(path: string): Promise<void>;
};
