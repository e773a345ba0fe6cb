import { and, eq, inArray, notInArray, sql } from 'drizzle-orm';
import type { Database } from '@/data/database';
import { conversationParticipants as participants } from '@/data/schema/conversations';
import { signalGroupReaders as readers } from '@/data/schema/keys';
import { type Message, messages } from '@/data/schema/messages';
import { clock, wait } from '@/platform/basics/clock';
import { madeAt, simpleUuid } from '@/platform/basics/ids';
import { Withheld } from '../sessions/withheld';

const PAUSE_MS = 100;
/** so often it is looked for the row of somebody who has just joined, or was just let in */
const LOOKS = 20;
/** so long a message may be under way while somebody joins */
const UNDER_WAY_MS = 10_000;

/**
 * Who reads what this device writes in a group, and since when. That is this device's own knowledge: the server could give anybody a
 * place among the members that is of old, or take one away again without a word.
 */
export class GroupReaders {
  constructor(private readonly db: Database) {}

  /**
   * Who of these users reads now: those who wait to be let in don't. Fails unless the person can see all of them among the members:
   * whoever is named by the server alone would read along unseen.
   */
  async among(conversationId: string, userIds: string[]): Promise<string[]> {
    const isMember = and(eq(participants.conversationId, conversationId), notInArray(participants.status, ['left', 'deleted']));
    for (let look = 1; ; look++) {
      const rows = await this.db.select({ userId: participants.userId, status: participants.status }).from(participants).where(isMember);
      const members = new Map(rows.map(({ userId, status }) => [userId, status]));
      const isIn = (userId: string) => members.has(userId) && members.get(userId) !== 'pending';
      if (look < LOOKS && !userIds.every(isIn)) {
        await wait(PAUSE_MS);
        continue;
      }
      const unseen = userIds.find((userId) => !members.has(userId));
      if (unseen) throw new Withheld('not-shown', unseen);
      return userIds.filter(isIn);
    }
  }

  /** Compares them with those who have the key: who is new, and who isn't among them any more. */
  async changes(conversationId: string, userIds: string[]): Promise<Record<'fresh' | 'gone', string[]>> {
    const rows = await this.db.select({ userId: readers.userId }).from(readers).where(eq(readers.conversationId, conversationId));
    const [known, present] = [new Set(rows.map(({ userId }) => userId)), new Set(userIds)];
    return { fresh: userIds.filter((userId) => !known.has(userId)), gone: [...known].filter((userId) => !present.has(userId)) };
  }

  /** Another device of the person has written for those who are members now, and may not be there to give it to them again. */
  async observe(conversationId: string) {
    const isIn = and(eq(participants.conversationId, conversationId), eq(participants.status, 'active'));
    const members = await this.db.select({ userId: participants.userId }).from(participants).where(isIn);
    const ids = members.map(({ userId }) => userId);
    await this.add(conversationId, (await this.changes(conversationId, ids)).fresh);
  }

  /** New readers, who get the sender key now. */
  async add(conversationId: string, fresh: string[]) {
    if (!fresh.length) return;
    // Unsent messages are for them too, so their time begins with the oldest of those.
    const isWaiting = and(eq(messages.status, 'sending'), sql`+${messages.conversationId} = ${conversationId}`);
    const [first] = await this.db.select({ id: messages.id }).from(messages).where(isWaiting).orderBy(messages.id).limit(1);
    const since = madeAt(first?.id ?? '') ?? clock.now();
    await this.db.insert(readers).values(fresh.map((userId) => ({ id: simpleUuid(), conversationId, userId, since })));
  }

  async remove(conversationId: string, userIds: string[]) {
    await this.db.delete(readers).where(and(eq(readers.conversationId, conversationId), inArray(readers.userId, userIds)));
  }

  /** Whether the message, which this device wrote, was for the user, too. */
  async couldRead({ id, conversationId, createdAt }: Pick<Message, 'id' | 'conversationId' | 'createdAt'>, userId: string) {
    const isTheirs = and(eq(readers.conversationId, conversationId), eq(readers.userId, userId));
    const [reader] = await this.db.select({ since: readers.since }).from(readers).where(isTheirs).limit(1);
    return reader !== undefined && reader.since <= (madeAt(id) ?? Date.parse(createdAt)) + UNDER_WAY_MS;
  }
}
