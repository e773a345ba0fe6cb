import type { Database, Queries } from './database';

type Statement = (db: Queries) => PromiseLike<unknown[]>;

/**
 * Updates the one row of a subject, or inserts it. Nothing in the database keeps a second row out, so a race between
 * two first writes would leave a duplicate; an update alone, which is what most calls need, stays a single statement. Both statements answer the rows they touched.
 */
export async function updateOrInsert(db: Database, update: Statement, insert: Statement) {
  if ((await update(db)).length > 0) return;
  await db.transaction(async (tx) => {
    if ((await update(tx)).length === 0) await insert(tx);
  });
}
