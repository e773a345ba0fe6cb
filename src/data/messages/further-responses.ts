import { desc, eq } from 'drizzle-orm';
import { log, reasonOf } from '@/platform/basics/log';
import { logged, readOr } from '../read-or';
import { type MessageReaction, type MessageReadReceipt, messageReactions, messageReadReceipts } from '../schema/messages';
import { type NewReaction, type NewReadReceipt, reactionRow, sameReaction, slices } from './message-responses';
import { StoredMessages } from './stored-messages';

export type ReactionToggle = { action: 'added'; reaction: MessageReaction } | { action: 'removed' };

/** The part of `MessageRepository` for receipts and reactions. */
export class FurtherResponses extends StoredMessages {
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
