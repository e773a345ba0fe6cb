import type { CommonPowerSyncDatabase } from '@powersync/common';
import { log } from '@/platform/basics/log';
import { workQueue } from '@/platform/basics/work-queue';

/** So begin their names. They get another number when they note something else, so that every device makes them anew. */
const TRIGGERS = 'changed_chats_2_';
/** The sync client drops a table with its triggers when an older Mivra doesn't know it: then changes were missed. */
const ARE_KEPT = `(SELECT count(*) FROM sqlite_master WHERE name LIKE '${TRIGGERS}%') = 27`;

// The ids in the order of their last change, whoever made it: this tab, another one or the server. Whoever reads begins with the last one
// that they know, which isn't noted twice in a row.
const CHANGED = `SELECT ${ARE_KEPT} AS are_kept, max(number) AS last,
  (SELECT json_group_array(id) FROM changed_chats WHERE number >= ?) AS ids FROM changed_chats`;

/**
 * Gives a function that reads conversations one call after another: all of them at first, and then those with one of the given ids, of
 * which something has changed since. A failed reading begins anew.
 */
export function changedChats(powerSync: CommonPowerSyncDatabase) {
  const inTurn = workQueue();
  let since: number | undefined;
  return <Result>(read: (ids?: string) => Promise<Result>) =>
    inTurn('', async () => {
      // There is no such table yet on a new device.
      const notes = await powerSync
        .get<{ are_kept: number; last: number | null; ids: string }>(CHANGED, [since ?? Number.MAX_SAFE_INTEGER])
        .catch(() => undefined);
      if (!notes?.are_kept)
        import('./note-changes')
          .then(({ noteChanges }) => noteChanges(powerSync, TRIGGERS, ARE_KEPT))
          .catch((failure) => log.warn('Changes of conversations are not noted:', failure));
      // No note at all, or fewer than before: the database was emptied.
      const last = (notes?.are_kept && notes.last) || undefined;
      const from = since;
      since = undefined;
      const result = await read(from && last && from <= last ? notes?.ids : undefined);
      since = last;
      return result;
    });
}
