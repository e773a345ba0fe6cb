import type { DatabaseCopies } from './database.types';

const nothing = async () => {};

/** SQLite works on plain files itself. */
export const databaseCopies: DatabaseCopies = {
  nameOf: (path) => path,
  takeOut: nothing,
  bringIn: nothing,
  forget: nothing,
  forgetAll: nothing,
  writeOver: nothing,
};
