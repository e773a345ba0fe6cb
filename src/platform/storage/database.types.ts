import type { CommonPowerSyncDatabase, Schema } from '@powersync/common';

export type DatabasePlatform = {
  /** Opens the file, creating it when there is none. */
  open(filename: string, schema: Schema): CommonPowerSyncDatabase;
  /** the folder that the files lie in, without a slash at its end */
  folder(): string;
  /** Deletes one file of a database; a missing one is no failure. */
  remove(path: string): Promise<void>;
};

/** Databases beside the open one, each a plain file at a path of the file system. */
export type DatabaseCopies = {
  /** the name under which SQLite reaches the file, to write it or to attach it */
  nameOf(path: string): string;
  /** Makes a plain file of what SQLite has written. */
  takeOut(path: string): Promise<void>;
  /** Lets SQLite reach a plain file. */
  bringIn(path: string): Promise<void>;
  /** Forgets what SQLite holds of the file. A missing one is no failure. */
  forget(path: string): Promise<void>;
  /** Forgets all that an interrupted copy has left. */
  forgetAll(): Promise<void>;
  /** What was deleted can be read on the disk until something else is written: this writes as much as that takes. Never fails. */
  writeOver(deletedBytes: number): Promise<void>;
};
