import { and, asc, eq, inArray, lt, or } from 'drizzle-orm';
import type { Database, Queries } from '@/data/database';
import { type PendingGroupMessage, pendingGroupMessages as pending } from '@/data/schema/keys';
import { clock } from '@/platform/basics/clock';

export type { PendingGroupMessage };

const LIFETIME = 604_800_000;
const PER_SENDER = 200;

const from = (conversationId: string, senderUserId: string, senderDeviceId: string) =>
  and(eq(pending.conversationId, conversationId), eq(pending.senderUserId, senderUserId), eq(pending.senderDeviceId, senderDeviceId));

/** Group messages that wait for the key of their sender: seven days at most, and the latest 200 of each sending device. */
export class PendingGroupMessageStore {
  constructor(private readonly db: Database) {}

  /** Does nothing for a message that is waiting already. */
  async enqueue(message: PendingGroupMessage) {
    await this.db.transaction(async (tx) => {
      if ((await tx.$count(pending, eq(pending.id, message.id))) > 0) return;
      await pruneExpired(tx);
      await makeRoom(tx, message.conversationId, message.senderUserId, message.senderDeviceId);
      await tx.insert(pending).values(message);
    });
  }

  has = async (id: string) => (await this.db.$count(pending, eq(pending.id, id))) > 0;

  /** In the order in which they were encrypted, with those of which nobody knows from which device they come. */
  async listForSender(conversationId: string, senderUserId: string, senderDeviceId: string): Promise<PendingGroupMessage[]> {
    const rows = await this.db
      .select()
      .from(pending)
      .where(or(from(conversationId, senderUserId, senderDeviceId), from(conversationId, senderUserId, '')))
      .orderBy(asc(pending.iteration));
    return rows.map((row) => ({ ...row, payload: row.payload ?? {} }));
  }

  async deleteByIds(ids: string[]) {
    if (ids.length > 0) await this.db.delete(pending).where(inArray(pending.id, ids));
  }

  async deleteForConversation(conversationId: string) {
    await this.db.delete(pending).where(eq(pending.conversationId, conversationId));
  }

  /** @public */
  pruneExpired = () => pruneExpired(this.db);

  /** @public */
  enforceSenderLimit = (conversationId: string, senderUserId: string, senderDeviceId: string) =>
    makeRoom(this.db, conversationId, senderUserId, senderDeviceId);
}

async function pruneExpired(db: Queries) {
  await db.delete(pending).where(lt(pending.receivedAt, new Date(clock.now() - LIFETIME).toISOString()));
}

/** Drops the earliest ones, so that one more fits. */
async function makeRoom(db: Queries, ...sender: Parameters<typeof from>) {
  const surplus = (await db.$count(pending, from(...sender))) - PER_SENDER + 1;
  if (surplus <= 0) return;
  const earliest = db
    .select({ id: pending.id })
    .from(pending)
    .where(from(...sender))
    .orderBy(asc(pending.receivedAt))
    .limit(surplus);
  await db.delete(pending).where(inArray(pending.id, earliest));
}
