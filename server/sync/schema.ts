/**
 * Which bucket each streamed row lies in, by the column that names the bucket's owner.
 * A client holds the bucket of its person, those of the conversations it takes part in, and the keys of the people there.
 */
export const SYNCED_TABLES: Record<string, { bucket: 'person' | 'conversation' | 'keys'; owner: string }> = {
  contacts: { bucket: 'person', owner: 'owner_user_id' },
  devices: { bucket: 'person', owner: 'user_id' },
  conversations: { bucket: 'conversation', owner: 'id' },
  conversation_participants: { bucket: 'conversation', owner: 'conversation_id' },
  conversation_roles: { bucket: 'conversation', owner: 'conversation_id' },
  role_permissions: { bucket: 'conversation', owner: 'conversation_id' },
  message_reactions: { bucket: 'conversation', owner: 'conversation_id' },
  message_read_receipts: { bucket: 'conversation', owner: 'conversation_id' },
  signal_device_keys: { bucket: 'keys', owner: 'user_id' },
  signal_signed_prekeys: { bucket: 'keys', owner: 'user_id' },
};

const log = (bucket: string, table: string, row: string) => `
  UPDATE sync_log SET is_current = 0 WHERE bucket = ${bucket} AND table_name = ${table} AND row_id = ${row} AND is_current;
  INSERT INTO sync_log (bucket, table_name, row_id) VALUES (${bucket}, ${table}, ${row});`;

const triggers = Object.entries(SYNCED_TABLES).flatMap(([table, { bucket, owner }]) =>
  (['INSERT', 'UPDATE', 'DELETE'] as const).map((event) => {
    const row = event === 'DELETE' ? 'OLD' : 'NEW';
    return `
CREATE TRIGGER IF NOT EXISTS sync_${table}_${event.toLowerCase()} AFTER ${event} ON ${table} BEGIN
  ${log(`'${bucket}:' || ${row}.${owner}`, `'${table}'`, `${row}.id`)}
END;`;
  }),
);

/**
 * Every change of a streamed row, in order. Written by triggers, so that no write can miss it.
 * The rows themselves are read when they are sent; a row that is gone by then is sent as removed.
 */
export const SYNC_SCHEMA = `
CREATE TABLE IF NOT EXISTS sync_log (
  op_id INTEGER PRIMARY KEY AUTOINCREMENT,
  bucket TEXT NOT NULL,
  table_name TEXT NOT NULL,
  row_id TEXT NOT NULL,
  -- the newest change of its row: only those are sent
  is_current INTEGER NOT NULL DEFAULT 1
);
CREATE UNIQUE INDEX IF NOT EXISTS sync_log_row ON sync_log (bucket, table_name, row_id) WHERE is_current;
CREATE INDEX IF NOT EXISTS sync_log_bucket ON sync_log (bucket, op_id);
CREATE INDEX IF NOT EXISTS sync_log_current ON sync_log (bucket, op_id) WHERE is_current;
${triggers.join('\n')}

-- Lies with the person's own rows, since they see the group's no longer.
CREATE TRIGGER IF NOT EXISTS kept_insert AFTER INSERT ON kept_rows BEGIN
  ${log("'person:' || NEW.user_id", 'NEW.table_name', 'NEW.row_id')}
END;
CREATE TRIGGER IF NOT EXISTS kept_delete AFTER DELETE ON kept_rows BEGIN
  ${log("'person:' || OLD.user_id", 'OLD.table_name', 'OLD.row_id')}
END;

-- Who sees what changes with membership only, not with every mute or reading position.
CREATE TRIGGER IF NOT EXISTS membership_insert AFTER INSERT ON conversation_participants BEGIN
  ${log("'membership'", "'conversations'", 'NEW.conversation_id')}
END;
CREATE TRIGGER IF NOT EXISTS membership_update AFTER UPDATE OF status ON conversation_participants WHEN OLD.status <> NEW.status BEGIN
  ${log("'membership'", "'conversations'", 'NEW.conversation_id')}
END;
`;
