import { eq } from 'drizzle-orm';
import type { Database } from '@/data/database';
import { signalGroupEpochs as epochs } from '@/data/schema/keys';
import { updateOrInsert } from '@/data/update-or-insert';
import { clock } from '@/platform/basics/clock';

/**
 * The last epoch that the server named for each conversation. It writes what it is given, lower numbers included.
 * The number that a message carries is no reason to raise it: a stranger could.
 */
export class GroupEpochStore {
  constructor(private readonly db: Database) {}

  async getEpoch(conversationId: string): Promise<number> {
    const [row] = await this.db.select({ epoch: epochs.epoch }).from(epochs).where(eq(epochs.conversationId, conversationId)).limit(1);
    return row?.epoch ?? 0;
  }

  async setEpoch(conversationId: string, epoch: number) {
    const updatedAt = clock.iso();
    const id = `${conversationId}_${updatedAt}_${Math.random().toString(36).slice(2, 11)}`;
    await updateOrInsert(
      this.db,
      (db) => db.update(epochs).set({ epoch, updatedAt }).where(eq(epochs.conversationId, conversationId)).returning({ id: epochs.id }),
      (db) => db.insert(epochs).values({ id, conversationId, epoch, updatedAt }).returning({ id: epochs.id }),
    );
  }
}
