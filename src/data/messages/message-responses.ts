import { and, desc, eq } from 'drizzle-orm';
import { clock } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { log, reasonOf } from '@/platform/basics/log';
import { oneOf } from '../one-of';
import { logged, readOr } from '../read-or';
import { type MessageReaction, type MessageReadReceipt, messageReactions, messageReadReceipts } from '../schema/messages';
import type { Moment } from '../time-text';
import { MessageAttachments } from './message-attachments';

type Named = { userName?: string | null };
export type NewReadReceipt = Pick<MessageReadReceipt, 'messageId' | 'userId' | 'conversationId'> & Named & { readAt: Moment };
export type NewReaction = Pick<MessageReaction, 'messageId' | 'userId' | 'emoji' | 'conversationId'> & Named;
export type ReactionToggle = { action: 'added'; reaction: MessageReaction } | { action: 'removed' };

const SLICE = 50;
const slices = <Item>(items: Item[]) =>
  Array.from({ length: Math.ceil(items.length / SLICE) }, (_, n) => items.slice(n * SLICE, (n + 1) * SLICE));

const reactionRow = ({ messageId, userId, userName, emoji, conversationId }: NewReaction): MessageReaction => ({
  id: newId(),
  messageId,
  userId,
  userName: userName || null,
  emoji,
  conversationId,
  createdAt: clock.iso(),
});

const sameReaction = (messageId: string, userId: string, emoji: string) =>
  and(eq(messageReactions.messageId, messageId), eq(messageReactions.userId, userId), eq(messageReactions.emoji, emoji));

/** The part of `MessageRepository` that knows who read a message and who reacted to it. Both tables are synced: every write here is uploaded too. */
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

  // From here on: offered, but not called yet.

  /** Gives the one that there is when the reader has one already. @public */
  createReadReceipt(receipt: NewReadReceipt): Promise<MessageReadReceipt | undefined> {
    return logged('Failed to create read receipt:', async () => {
      const [row] = await this.createBulkReadReceipts([receipt]);
      return row ?? (await this.getReceipts([receipt.messageId])).find(({ userId }) => userId === receipt.userId);
    });
  }

  /** @public */
  getReadReceiptsForMessage(messageId: string): Promise<MessageReadReceipt[]> {
    return readOr([], 'Failed to fetch read receipts for message:', () =>
      this.db
        .select()
        .from(messageReadReceipts)
        .where(eq(messageReadReceipts.messageId, messageId))
        .orderBy(desc(messageReadReceipts.readAt)),
    );
  }

  /** @public */
  getReadReceiptsForConversation(conversationId: string): Promise<MessageReadReceipt[]> {
    return readOr([], 'Failed to fetch read receipts for conversation:', () =>
      this.db
        .select()
        .from(messageReadReceipts)
        .where(eq(messageReadReceipts.conversationId, conversationId))
        .orderBy(desc(messageReadReceipts.readAt)),
    );
  }

  /** @public */
  async upsertReadReceipt(receipt: MessageReadReceipt): Promise<MessageReadReceipt> {
    try {
      return await this.db.transaction(async (tx) => {
        const [updated] = await tx.update(messageReadReceipts).set(receipt).where(eq(messageReadReceipts.id, receipt.id)).returning();
        const [row] = updated ? [updated] : await tx.insert(messageReadReceipts).values(receipt).returning();
        return row ?? receipt;
      });
    } catch (failure) {
      log.error(`[upsertReadReceipt] Failed to upsert read receipt: ${receipt.id}`, reasonOf(failure));
      throw failure;
    }
  }

  /** @public */
  async deleteReadReceipt(id: string) {
    await logged('Failed to delete read receipt:', () => this.db.delete(messageReadReceipts).where(eq(messageReadReceipts.id, id)));
  }

  /** @public */
  getReactionsForConversation(conversationId: string): Promise<MessageReaction[]> {
    return readOr([], 'Failed to fetch reactions for conversation:', () =>
      this.db
        .select()
        .from(messageReactions)
        .where(eq(messageReactions.conversationId, conversationId))
        .orderBy(desc(messageReactions.createdAt)),
    );
  }

  /** @public */
  async upsertReaction(reaction: MessageReaction): Promise<MessageReaction> {
    try {
      return await this.db.transaction(async (tx) => {
        const [updated] = await tx.update(messageReactions).set(reaction).where(eq(messageReactions.id, reaction.id)).returning();
        const [row] = updated ? [updated] : await tx.insert(messageReactions).values(reaction).returning();
        return row ?? reaction;
      });
    } catch (failure) {
      log.error(`[upsertReaction] Failed to upsert reaction: ${reaction.id}`, reasonOf(failure));
      throw failure;
    }
  }

  /** @public */
  async createBulkReactions(reactions: NewReaction[] | null | undefined): Promise<MessageReaction[]> {
    if (!reactions?.length) return [];
    for (const reaction of reactions)
      if (!reaction.messageId || !reaction.userId || !reaction.emoji) throw new Error(`Invalid reaction: ${JSON.stringify(reaction)}`);
    const rows = reactions.map(reactionRow);
    return this.db.transaction(async (tx) => {
      const inserted: MessageReaction[] = [];
      for (const slice of slices(rows)) inserted.push(...(await tx.insert(messageReactions).values(slice).returning()));
      return inserted;
    });
  }

  /** One transaction: two quick taps would race and add the reaction twice, instead of adding and removing it. @public */
  toggleReaction(
    messageId: string,
    userId: string,
    userName: string | null | undefined,
    emoji: string,
    conversationId: string,
  ): Promise<ReactionToggle> {
    return logged('Failed to toggle reaction:', () =>
      this.db.transaction(async (tx): Promise<ReactionToggle> => {
        const removed = await tx
          .delete(messageReactions)
          .where(sameReaction(messageId, userId, emoji))
          .returning();
        if (removed.length) return { action: 'removed' };
        const made = reactionRow({ messageId, userId, userName, emoji, conversationId });
        const [reaction = made] = await tx.insert(messageReactions).values(made).returning();
        return { action: 'added', reaction };
      }),
    );
  }
}
