import { and, eq, like, or, sql } from 'drizzle-orm';
import { clock } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import type { Database, PowerSyncInstance, Queries } from '../database';
import { oneOf } from '../one-of';
import { newestFirst, olderThan, oldestFirst, type PageEnd } from '../page-end';
import { logged } from '../read-or';
import {
  deletedMessages,
  type Message,
  type MessageLink,
  type MessageMedia,
  messageLinks,
  messageMedia,
  messages,
} from '../schema/messages';
import { type Moment, timeText, type WithMoments } from '../time-text';
import { isSameAttachment, newAttachments } from './attachment-ids';

const isUncleared = (conversationId: string) => sql`NOT EXISTS (SELECT 1 FROM cleared_chats WHERE id = ${conversationId})`;

export type MediaItem = Partial<WithMoments<MessageMedia, 'createdAt'>> & Pick<MessageMedia, 'name' | 'type' | 'size'>;
export type NewMessageLink = typeof messageLinks.$inferInsert;

/** The part of `StoredMessages` for media and link previews. They never leave the device. */
export class MessageAttachments {
  constructor(
    protected readonly db: Database,
    protected readonly powerSync: PowerSyncInstance['powerSync'],
  ) {}

  getMediaByMessage(messageId: string): Promise<MessageMedia[]> {
    return logged('Failed to get media by message:', () =>
      this.db
        .select()
        .from(messageMedia)
        .where(eq(messageMedia.messageId, messageId))
        .orderBy(...oldestFirst(messageMedia)),
    );
  }

  updateMediaItem(id: string, patch: Partial<MessageMedia>): Promise<MessageMedia | undefined> {
    return logged('Failed to update media item:', async () => {
      const [row] = await this.db.update(messageMedia).set(patch).where(eq(messageMedia.id, id)).returning();
      return row;
    });
  }

  /** Newest first. A type prefix is the part before the slash, such as "image". */
  getMediaByConversation(
    conversationId: string,
    limit = 50,
    before?: Moment | PageEnd,
    typePrefixes?: string[],
  ): Promise<(MessageMedia & { message: Message | null })[]> {
    return logged('Failed to get media by conversation:', () =>
      this.db.query.messageMedia.findMany({
        where: and(
          eq(messageMedia.conversationId, conversationId),
          isUncleared(conversationId),
          olderThan(messageMedia, before),
          typePrefixes?.length ? or(...typePrefixes.map((prefix) => like(messageMedia.type, `${prefix}/%`))) : undefined,
        ),
        with: { message: true },
        orderBy: newestFirst(messageMedia),
        limit,
      }),
    );
  }

  /** Gives nothing for a message that was deleted while its preview was fetched. */
  createMessageLink(link: NewMessageLink): Promise<MessageLink | undefined> {
    return logged('Failed to create message link:', () =>
      this.db.transaction(async (tx) => {
        if (!(await mayAttach(tx, link.messageId, link.conversationId))) return undefined;
        const [row] = await tx.insert(messageLinks).values(link).returning();
        return row;
      }),
    );
  }

  updateMessageLink(id: string, patch: Partial<MessageLink>): Promise<MessageLink | undefined> {
    return logged('Failed to update message link:', async () => {
      const [row] = await this.db
        .update(messageLinks)
        .set({ ...patch })
        .where(eq(messageLinks.id, id))
        .returning();
      return row;
    });
  }

  async deleteMessageLinks(messageId: string) {
    await this.db.delete(messageLinks).where(eq(messageLinks.messageId, messageId));
  }

  /** The newest links whose preview is still to be fetched. */
  getPendingLinks(): Promise<(Pick<MessageLink, 'id' | 'messageId' | 'conversationId' | 'url'> & { isLeft: number | null })[]> {
    return this.powerSync.getAll(
      `SELECT id, message_id AS messageId, conversation_id AS conversationId, url, metadata ->> '$.isLeft' AS isLeft FROM message_links
       WHERE status = 'pending' ORDER BY created_at DESC LIMIT 50`,
    );
  }

  /** Newest first, and only those whose preview was fetched. */
  getConversationLinks(
    conversationId: string,
    limit = 50,
    before?: Moment | PageEnd,
  ): Promise<(MessageLink & { message: Message | null })[]> {
    return logged('Failed to get conversation links:', () =>
      this.db.query.messageLinks.findMany({
        where: and(
          eq(messageLinks.conversationId, conversationId),
          eq(messageLinks.status, 'extracted'),
          isUncleared(conversationId),
          olderThan(messageLinks, before),
        ),
        with: { message: true },
        orderBy: newestFirst(messageLinks),
        limit,
      }),
    );
  }
}

/** As a part of a transaction. */
export async function attachMedia(tx: Queries, messageId: string, conversationId: string, items: MediaItem[]): Promise<MessageMedia[]> {
  if (!(await mayAttach(tx, messageId, conversationId))) return [];
  const named = items.map((item) => ({ ...item, id: item.id || newId(), messageId, conversationId }));
  const stored = await tx
    .select()
    .from(messageMedia)
    .where(
      or(
        eq(messageMedia.messageId, messageId),
        oneOf(
          messageMedia.id,
          named.map(({ id }) => id),
        ),
      ),
    );
  const rows = [...stored];
  for (const item of newAttachments(named, stored)) {
    const createdAt = item.createdAt ? timeText(item.createdAt) : clock.iso();
    rows.push(
      ...(await tx
        .insert(messageMedia)
        .values({ ...item, createdAt })
        .returning()),
    );
  }
  return [...new Set(named.flatMap((item) => rows.find((row) => isSameAttachment(row, item)) ?? []))];
}

/** Media and previews travel apart from their message: it may be deleted by now, or its id may belong to another one. */
async function mayAttach(tx: Queries, messageId: string, conversationId: string): Promise<boolean> {
  const [message] = await tx.select().from(messages).where(eq(messages.id, messageId));
  if (!message) return (await tx.select().from(deletedMessages).where(eq(deletedMessages.id, messageId))).length === 0;
  if (message.conversationId !== conversationId) log.warn(`Attachments name another conversation than their message: ${messageId}`);
  return message.conversationId === conversationId && !message.deletedAt;
}
