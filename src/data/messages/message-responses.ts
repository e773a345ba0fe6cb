import { and, desc, eq } from 'drizzle-orm';
import { clock } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { oneOf } from '../one-of';
import { logged, readOr } from '../read-or';
import { type MessageReaction, type MessageReadReceipt, messageReactions, messageReadReceipts } from '../schema/messages';
import type { Moment } from '../time-text';
import { MessageAttachments } from './message-attachments';

type Named = { userName?: string | null };
export type NewReadReceipt = Pick<MessageReadReceipt, 'messageId' | 'userId' | 'conversationId'> & Named & { readAt: Moment };
export type NewReaction = Pick<MessageReaction, 'messageId' | 'userId' | 'emoji' | 'conversationId'> & Named;

const SLICE = 50;
export const slices = <Item>(items: Item[]) =>
  Array.from({ length: Math.ceil(items.length / SLICE) }, (_, n) => items.slice(n * SLICE, (n + 1) * SLICE));

export const reactionRow = ({ messageId, userId, userName, emoji, conversationId }: NewReaction): MessageReaction => ({
  id: newId(),
  messageId,
  userId,
  userName: userName || null,
  emoji,
  conversationId,
  createdAt: clock.iso(),
});

export const sameReaction = (messageId: string, userId: string, emoji: string) =>
  and(eq(messageReactions.messageId, messageId), eq(messageReactions.userId, userId), eq(messageReactions.emoji, emoji));

/** The part of `StoredMessages` that knows who read a message and who reacted to it. Both tables are synced: every write here is uploaded too. */
export class MessageResponses extends MessageAttachments {
  /** Writes one receipt for each message and reader that has none yet. */
  async createBulkReadReceipts(receipts: NewReadReceipt[] | null | undefined): Promise<MessageReadReceipt[]> {
    if (!receipts?.length) return [];
    const key = ({ messageId, userId }: { messageId: string; userId: string }) => JSON.stringify([messageId, userId]);
    const stored = await this.db
      .select({ messageId: messageReadReceipts.messageId, userId: messageReadReceipts.userId })
      .from(messageReadReceipts)
      .where(
        and(
          oneOf(
            messageReadReceipts.messageId,
            receipts.map(({ messageId }) => messageId),
          ),
          oneOf(
            messageReadReceipts.userId,
            receipts.map(({ userId }) => userId),
          ),
        ),
      );
    const known = new Set(stored.map(key));
    const rows: MessageReadReceipt[] = [];
    for (const receipt of receipts) {
      if (known.has(key(receipt))) continue;
      known.add(key(receipt));
      const { messageId, userId, userName, readAt, conversationId } = receipt;
      rows.push({ id: newId(), messageId, userId, userName: userName || null, readAt: new Date(readAt).toISOString(), conversationId });
    }
    if (!rows.length) return [];
    return this.db.transaction(async (tx) => {
      const inserted: MessageReadReceipt[] = [];
      for (const slice of slices(rows)) inserted.push(...(await tx.insert(messageReadReceipts).values(slice).returning()));
      return inserted;
    });
  }

  getReceipts(messageIds: string[]): Promise<MessageReadReceipt[]> {
    return this.db.select().from(messageReadReceipts).where(oneOf(messageReadReceipts.messageId, messageIds)).execute();
  }

  createReaction(reaction: NewReaction): Promise<MessageReaction> {
    return logged('Failed to create reaction:', async () => {
      const made = reactionRow(reaction);
      const [row] = await this.db.insert(messageReactions).values(made).returning();
      return row ?? made;
    });
  }

  async deleteReaction(messageId: string, userId: string, emoji: string) {
    await logged('Failed to delete reaction:', () => this.db.delete(messageReactions).where(sameReaction(messageId, userId, emoji)));
  }

  getReactionsForMessage(messageId: string): Promise<MessageReaction[]> {
    return readOr([], 'Failed to fetch reactions for message:', () =>
      this.db.select().from(messageReactions).where(eq(messageReactions.messageId, messageId)).orderBy(desc(messageReactions.createdAt)),
    );
  }

  getReactions(messageIds: string[]): Promise<MessageReaction[]> {
    return this.db.select().from(messageReactions).where(oneOf(messageReactions.messageId, messageIds)).execute();
  }
}
