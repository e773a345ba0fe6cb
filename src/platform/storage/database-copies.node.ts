import type { DatabaseCopies } from './database.types';

const nothing = async () => {};

export const databaseCopies: DatabaseCopies = {
  nameOf: (path) => path,
  takeOut: nothing,
  bringIn: nothing,
  forget: nothing,
  forgetAll: nothing,
  writeOver: nothing,
};
