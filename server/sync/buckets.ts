import { hidesFrom } from '../conversations/blocks';
import { participantSeenBy } from '../conversations/participant-seen-by';
import type { Row, Store } from '../store/store';
import { SYNCED_TABLES } from './schema';

export type Operation = {
  op_id: string;
  op: 'PUT' | 'REMOVE';
  object_type: string;
  object_id: string;
  subkey: string;
  checksum: number;
  data?: string;
};

type Change = { op_id: number; table_name: string; row_id: string };

/** Everything that a person may see: their own rows, those of their conversations, and the keys of the people there. */
export function bucketsOf(store: Store, userId: string): Set<string> {
  const joined = store.all<{ conversation_id: string }>('SELECT conversation_id FROM members WHERE user_id = ?', userId);
  const people = store.all<{ user_id: string }>(
    `SELECT DISTINCT other.user_id FROM members own JOIN conversation_participants other USING (conversation_id) WHERE own.user_id = ?`,
    userId,
  );
  return new Set([
    `person:${userId}`,
    `keys:${userId}`,
    ...joined.map((row) => `conversation:${row.conversation_id}`),
    ...people.map((row) => `keys:${row.user_id}`),
  ]);
}

export const newestChange = (store: Store) =>
  store.get<{ seq: number }>("SELECT seq FROM sqlite_sequence WHERE name = 'sync_log'")?.seq ?? 0;

/** A number of its own, after every change so far. */
export function reserveChange(store: Store) {
  store.run("UPDATE sqlite_sequence SET seq = seq + 1 WHERE name = 'sync_log'");
  return newestChange(store);
}

/** Buckets with changes after the given one, and the people whose view of them may have changed. */
export function newsSince(store: Store, change: number) {
  const touched = store.all<{ bucket: string }>('SELECT DISTINCT bucket FROM sync_log WHERE op_id > ?', change).map((row) => row.bucket);
  const people = touched.includes('membership')
    ? store.all<{ user_id: string }>(
        `SELECT DISTINCT user_id FROM conversation_participants
         WHERE conversation_id IN (SELECT row_id FROM sync_log WHERE bucket = 'membership' AND op_id > ?)`,
        change,
      )
    : [];
  return { touched, regrouped: new Set(people.map((row) => row.user_id)) };
}

/** The newest change of a bucket, or what a client holds of it that was up to date at the given one. */
export const newestIn = (store: Store, bucket: string, change = Number.MAX_SAFE_INTEGER) =>
  store.get<{ newest: number | null }>('SELECT max(op_id) AS newest FROM sync_log WHERE bucket = ? AND op_id <= ?', bucket, change)
    ?.newest ?? 0;

/** A group's row in somebody's own bucket is the one that they keep of a group that they left. */
function rowOf(store: Store, bucket: string, { table_name: table, row_id: id }: Pick<Change, 'table_name' | 'row_id'>, viewerId: string) {
  const known = SYNCED_TABLES[table];
  if (!known) return undefined;
  if (bucket.startsWith(known.bucket)) return store.get<Row>(`SELECT * FROM ${table} WHERE id = ?`, id);
  const kept = store.get<{ data: string }>(
    'SELECT data FROM kept_rows WHERE user_id = ? AND table_name = ? AND row_id = ?',
    viewerId,
    table,
    id,
  );
  return kept && (JSON.parse(kept.data) as Row);
}

/**
 * The changes that a client lacks which got as far as `held`. Each one's checksum is its distance from the one before, so that a
 * bucket's sum is always the number of its newest change: replaced changes needn't be sent, and a client that missed one notices.
 */
export function changesAfter(store: Store, bucket: string, held: number, limit: number, viewerId: string): Operation[] {
  const changes = store.all<Change>(
    'SELECT op_id, table_name, row_id FROM sync_log WHERE bucket = ? AND op_id > ? AND is_current ORDER BY op_id LIMIT ?',
    bucket,
    held,
    limit,
  );
  let previous = held;
  const hidden = new Map<unknown, boolean>();
  const isHidden = ({ conversation_id, user_id }: Row) => {
    const known = hidden.get(user_id) ?? hidesFrom(store, String(conversation_id), String(user_id), viewerId);
    hidden.set(user_id, known);
    return known;
  };
  return changes.map(({ op_id, table_name, row_id }) => {
    const checksum = (op_id - previous) >>> 0;
    previous = op_id;
    const found = rowOf(store, bucket, { table_name, row_id }, viewerId);
    const row = found && table_name === 'message_read_receipts' && isHidden(found) ? undefined : found;
    const { id: _, ...columns } = row && table_name === 'conversation_participants' ? participantSeenBy(store, viewerId, row) : (row ?? {});
    return {
      op_id: String(op_id),
      op: row ? 'PUT' : 'REMOVE',
      object_type: table_name,
      object_id: row_id,
      subkey: `${table_name}/${row_id}`,
      checksum,
      ...(row && { data: JSON.stringify(columns) }),
    };
  });
}
