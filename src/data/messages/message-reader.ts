import type { SQL } from 'drizzle-orm';
import type { PowerSyncInstance } from '../database';
import { rowCodec } from '../row-codec';
import {
  type Message,
  type MessageLink,
  type MessageMedia,
  type MessageReaction,
  type MessageReadReceipt,
  messageLinks,
  messageMedia,
  messageReactions,
  messageReadReceipts,
  messages,
} from '../schema/messages';
import { column, rowsOf } from '../search/search-index';
import { messageRows } from './message-rows';

/** A message with everything that hangs off it. */
export type MessageWithRelations = Message & {
  readReceipts: MessageReadReceipt[];
  reactions: MessageReaction[];
  media: MessageMedia[];
  links: MessageLink[];
};

const lists = [
  { field: 'readReceipts', table: 'message_read_receipts', codec: rowCodec(messageReadReceipts) },
  { field: 'reactions', table: 'message_reactions', codec: rowCodec(messageReactions) },
  { field: 'media', table: 'message_media', codec: rowCodec(messageMedia) },
  { field: 'links', table: 'message_links', codec: rowCodec(messageLinks) },
] as const;

type StoredRow = { list: number; id: string; data: string };
export type MessagePage = { where: SQL | undefined; orderBy?: SQL[]; limit?: number };

/**
 * Reads messages with their lists in one statement. It takes each row as the one JSON text that the sync client keeps, where the query
 * layer would have SQLite take every text apart into columns and put them together again.
 */
export async function readMessages({ db, powerSync }: PowerSyncInstance, { where, orderBy = [], limit }: MessagePage) {
  const chosen = db
    .select({ id: messages.id })
    .from(messages)
    .where(where)
    .orderBy(...orderBy)
    .limit(limit ?? -1)
    .toSQL();
  const attached = lists.map(
    ({ table }, n) => `SELECT ${n}, a.id, a.data FROM ${rowsOf(table)} a WHERE ${column('a', 'message_id')} IN (SELECT id FROM page)`,
  );
  const rows = await powerSync.getAll<StoredRow>(
    `WITH page AS MATERIALIZED (${chosen.sql})
     SELECT -1 AS list, m.id, m.data FROM page CROSS JOIN ${rowsOf('messages')} m ON m.id = page.id
     UNION ALL ${attached.join(' UNION ALL ')}`,
    chosen.params,
  );
  const page = new Map<string, MessageWithRelations>();
  for (const { list, ...row } of rows) {
    const kind = lists[list];
    if (!kind) page.set(row.id, { ...messageRows.parse(row), readReceipts: [], reactions: [], media: [], links: [] });
    else {
      const item = kind.codec.parse(row);
      (page.get(item.messageId)?.[kind.field] as unknown[] | undefined)?.push(item);
    }
  }
  return [...page.values()];
}
