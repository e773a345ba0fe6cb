import { and, asc, eq, isNull, min, sql } from 'drizzle-orm';
import { oldestFirst } from './page-place';
import type { Database } from './power-sync-manager';
import { type Message, messages } from './schema/messages';

/** Who wrote the messages, and on which device. Those of other devices are theirs to send. */
type Author = { userId: string; deviceId: string };

// The sign keeps SQLite from searching along the conversation, which may hold a hundred thousand messages, instead of the few unsent ones.
const isUnsent = ({ userId, deviceId }: Author) =>
  and(
    eq(messages.status, 'sending'),
    eq(sql`+${messages.senderId}`, userId),
    eq(messages.senderDeviceId, deviceId),
    isNull(messages.deletedAt),
  );

export async function findOldestUnsent(db: Database, author: Author, conversationId: string): Promise<Message | undefined> {
  const [message] = await db
    .select()
    .from(messages)
    // The plus keeps SQLite from going through the whole conversation, which may be long, instead of the few unsent messages.
    .where(and(isUnsent(author), eq(sql`+${messages.conversationId}`, conversationId)))
    .orderBy(...oldestFirst(messages))
    .limit(1);
  return message;
}

/** The conversations in which something is left to send, the one that has waited longest first. */
export async function findConversationsWithUnsent(db: Database, author: Author): Promise<string[]> {
  const rows = await db
    .select({ id: messages.conversationId })
    .from(messages)
    .where(isUnsent(author))
    .groupBy(messages.conversationId)
    .orderBy(asc(min(messages.createdAt)));
  return rows.map(({ id }) => id);
}
