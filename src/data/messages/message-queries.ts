import { and, desc, eq, isNull, sql } from 'drizzle-orm';
import { oneOf } from '../one-of';
import { newerThan, newestFirst, olderThan, oldestFirst, type PageEnd } from '../page-end';
import { logged, readOr } from '../read-or';
import { messages } from '../schema/messages';
import type { Moment } from '../time-text';
import { isShown } from './cleared-chats';
import { type MessagePage, type MessageWithRelations, readMessages } from './message-reader';
import { MessageResponses } from './message-responses';

/** Along the index: while a million messages are being removed, nobody looks at them. */
const isIn = (conversationId: string) =>
  and(
    eq(messages.conversationId, conversationId),
    sql`${messages.createdAt} > coalesce((SELECT until FROM cleared_chats WHERE cleared_chats.id = ${conversationId}), '')`,
  );

/**
 * The part of `StoredMessages` that reads messages. The caller asks for the next page with the last message that it holds; a time alone may
 * skip its equals.
 */
export class MessageQueries extends MessageResponses {
  getMessage(id: string): Promise<MessageWithRelations | undefined> {
    return readOr(undefined, 'Failed to fetch message:', async () => {
      const [message] = await this.read({ where: eq(messages.id, id) });
      return message;
    });
  }

  getMessagesByConversation(conversationId: string, limit = 50, before?: Moment | PageEnd | null): Promise<MessageWithRelations[]> {
    return readOr([], 'Failed to fetch messages:', () => this.before(before, conversationId, limit));
  }

  getMessagesByConversationAfter(conversationId: string, limit = 50, after?: Moment | PageEnd | null): Promise<MessageWithRelations[]> {
    return readOr([], 'Failed to fetch newer messages:', () => this.after(after, conversationId, limit));
  }

  /** The message between its neighbours, newest first. */
  getMessagesAroundMessage(conversationId: string, messageId: string, count = 20): Promise<MessageWithRelations[]> {
    return readOr([], 'Failed to fetch messages around target:', async () => {
      const target = await this.getMessage(messageId);
      if (target?.conversationId !== conversationId) return [];
      const half = Math.max(1, Math.floor(count / 2));
      const [older, newer] = await Promise.all([this.before(target, conversationId, half), this.after(target, conversationId, half)]);
      return [...newer.reverse(), target, ...older];
    });
  }

  async getMessagesByIds(ids: string[], conversationId?: string): Promise<MessageWithRelations[]> {
    if (!ids.length) return [];
    return readOr([], 'Failed to fetch messages by IDs:', () =>
      this.read({
        where: and(oneOf(messages.id, ids), conversationId ? eq(messages.conversationId, conversationId) : undefined),
      }),
    );
  }

  /** Which of the ids this device knows: those of stored messages, and of messages that the person removed from it, or is removing. */
  findKnown(ids: string[]): Promise<{ id: string; isRemoved: number }[]> {
    const wanted = JSON.stringify(ids);
    return this.powerSync.getAll(
      `SELECT id, NOT (${isShown('conversation_id', 'created_at')}) AS isRemoved FROM messages WHERE id IN (SELECT value FROM json_each(?))
       UNION ALL SELECT id, 1 FROM deleted_messages WHERE id IN (SELECT value FROM json_each(?))`,
      [wanted, wanted],
    );
  }

  /** Who else has written in the conversation. */
  async getOtherWriters(conversationId: string, userId: string): Promise<string[]> {
    const sql = 'SELECT DISTINCT sender_id AS id FROM messages WHERE conversation_id = ? AND sender_id <> ?';
    return (await this.powerSync.getAll<{ id: string }>(sql, [conversationId, userId])).map(({ id }) => id);
  }

  /** Whether somebody has written in the conversation after one moment and before another. */
  async hasWritten(conversationId: string, senderId: string, after: string, before: string): Promise<boolean> {
    const sql = 'SELECT id FROM messages WHERE conversation_id = ? AND sender_id = ? AND created_at > ? AND created_at < ? LIMIT 1';
    return (await this.powerSync.getOptional(sql, [conversationId, senderId, after, before])) !== null;
  }

  /** Whether anything that is here of the conversation came encrypted, be it to another device, out of whose backup it is. */
  async hasEncrypted(conversationId: string): Promise<boolean> {
    const sql = "SELECT id FROM messages WHERE conversation_id = ? AND metadata ->> '$.hands[0]' IS NOT NULL LIMIT 1";
    return (await this.powerSync.getOptional(sql, [conversationId])) !== null;
  }

  /** The message that a thread hangs off, and the newest answers to it. */
  async getThread(conversationId: string, threadId: string) {
    const isIts = sql`json_extract(${messages.threadInfo}, '$.threadID') = ${threadId}`;
    const [parent] = await this.read({ where: and(eq(messages.conversationId, conversationId), isIts), limit: 1 });
    if (!parent) return null;
    const answers = and(
      eq(messages.replyToMessageId, parent.id),
      sql`+${messages.conversationId} = ${conversationId}`,
      sql`+${messages.deletedAt} IS NULL`,
    );
    return { parent, replies: await this.read({ where: answers, orderBy: newestFirst(messages), limit: 50 }) };
  }

  getPinnedMessages(conversationId: string): Promise<MessageWithRelations[]> {
    return this.read({
      // The signs keep SQLite from searching along the conversation, or among all that isn't deleted, instead of the few pinned ones.
      where: sql`${messages.isPinned} = 1 AND +${messages.conversationId} = ${conversationId} AND +${messages.deletedAt} IS NULL
        AND ${sql.raw(isShown('messages.conversation_id', 'messages.created_at'))}`,
      orderBy: [desc(messages.pinnedAt)],
    });
  }

  /** The whole history, oldest first, as another of the person's devices copies it: what comes after the last message that it has. */
  getMessagesPaginated(limit: number, after?: PageEnd | null): Promise<{ messages: MessageWithRelations[]; hasMore: boolean }> {
    return logged('Failed to get paginated messages:', async () => {
      const where = and(isNull(messages.deletedAt), newerThan(messages, after));
      const page = await this.read({ where, orderBy: oldestFirst(messages), limit: limit + 1 });
      return { messages: page.slice(0, limit), hasMore: page.length > limit };
    });
  }

  /** How many messages there are to copy. */
  countMessages(after?: PageEnd | null): Promise<number> {
    return logged('Failed to count messages:', () => this.db.$count(messages, and(isNull(messages.deletedAt), newerThan(messages, after))));
  }

  protected read(page: MessagePage) {
    return readMessages({ db: this.db, powerSync: this.powerSync }, page);
  }

  private before(from: Moment | PageEnd | null | undefined, conversationId: string, limit: number) {
    return this.read({
      where: and(isIn(conversationId), olderThan(messages, from)),
      orderBy: newestFirst(messages),
      limit,
    });
  }

  private after(from: Moment | PageEnd | null | undefined, conversationId: string, limit: number) {
    return this.read({
      where: and(isIn(conversationId), newerThan(messages, from)),
      orderBy: oldestFirst(messages),
      limit,
    });
  }
}
