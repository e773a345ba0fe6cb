import { and, eq, gte, inArray, isNull, ne, notInArray, or, sql } from 'drizzle-orm';
import type { Database } from '@/data/database';
import { conversationParticipants as participants } from '@/data/schema/conversations';
import { signalGroupReaders as holders } from '@/data/schema/keys';
import { type Message, type MessageStatus, messages } from '@/data/schema/messages';
import { clock, wait } from '@/platform/basics/clock';
import { isId, madeAt, simpleUuid } from '@/platform/basics/ids';
import { Withheld } from '../sessions/withheld';

const PAUSE_MS = 100;
/** so often it is looked for the row of somebody who has just joined, or was just let in */
const LOOKS = 20;
/** so long a message may be under way while somebody joins */
const UNDER_WAY_MS = 10_000;

const AT_ONCE = 1000;

type Written = Pick<Message, 'id' | 'conversationId' | 'createdAt' | 'senderDeviceId'>;
/** Since when and until when who has got the messages, in milliseconds. */
export type HoldersTimes = [since: number, until: number | null, userIds: string[]][];

/**
 * Who in a group gets this device's key, and so reads what it writes there, and since when. That is this device's own knowledge: the server could give anybody a
 * place among the members that is of old, or take one away again without a word.
 */
export class KeyHolders {
  private readonly told = new Map<string, string>();

  constructor(
    private readonly db: Database,
    private readonly deviceId: string,
  ) {}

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
    const rows = await this.db.select({ userId: holders.userId }).from(holders).where(getsAll(conversationId));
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

  /** Who gets the sender key from now on. */
  async add(conversationId: string, fresh: string[]) {
    if (!fresh.length) return;
    // Unsent messages are for them too, so their time begins with the oldest of those.
    const since = (await this.oldestUnsent(conversationId, ['sending'])) ?? clock.now();
    await this.db.insert(holders).values(fresh.map((userId) => ({ id: simpleUuid(), conversationId, userId, since })));
  }

  /** What they have read stays theirs, should they come back. What has yet to leave never was. */
  async remove(conversationId: string, userIds: string[]) {
    const unsent = await this.oldestUnsent(conversationId, ['sending', 'failed']);
    const until = unsent === undefined ? clock.now() : unsent - 1;
    await this.db
      .update(holders)
      .set({ until })
      .where(and(getsAll(conversationId), inArray(holders.userId, userIds)));
  }

  private async oldestUnsent(conversationId: string, statuses: MessageStatus[]) {
    const isWaiting = and(inArray(messages.status, statuses), sql`+${messages.conversationId} = ${conversationId}`);
    const [first] = await this.db.select({ id: messages.id }).from(messages).where(isWaiting).orderBy(messages.id).limit(1);
    return madeAt(first?.id ?? '');
  }

  /** What the person's other devices are told with each key: they may be asked for what this one has written. */
  async times(conversationId: string): Promise<HoldersTimes> {
    const own = and(eq(holders.conversationId, conversationId), isNull(holders.writerDeviceId));
    const together = new Map<string, HoldersTimes[number]>();
    for (const { userId, since, until } of await this.db.select().from(holders).where(own)) {
      const time = together.get(`${since} ${until}`) ?? [since, until, []];
      time[2].push(userId);
      together.set(`${since} ${until}`, time);
    }
    return [...together.values()];
  }

  /** Another device of the person tells who has its key. What it knows no more, since it has signed in anew, stays as it was told before. */
  async learn(conversationId: string, writerDeviceId: string, told: unknown) {
    const [key, news] = [`${conversationId} ${writerDeviceId}`, JSON.stringify(told)];
    const times = readTimes(told);
    if (!times.length || this.told.get(key) === news) return;
    const begin = Math.min(...times.map(([since]) => since));
    const isTheirs = and(eq(holders.conversationId, conversationId), eq(holders.writerDeviceId, writerDeviceId));
    const rows = times.flatMap(([since, until, userIds]) =>
      userIds.map((userId) => ({ id: simpleUuid(), conversationId, userId, since, until, writerDeviceId })),
    );
    await this.db.transaction(async (tx) => {
      await tx.delete(holders).where(and(isTheirs, gte(holders.since, begin)));
      const isOpen = or(isNull(holders.until), gte(holders.until, begin));
      await tx
        .update(holders)
        .set({ until: begin - 1 })
        .where(and(isTheirs, isOpen));
      for (let at = 0; at < rows.length; at += AT_ONCE) await tx.insert(holders).values(rows.slice(at, at + AT_ONCE));
    });
    this.told.set(key, news);
  }

  /** Whether a message of the person was for the user, too. */
  async couldRead(message: Written, userId: string): Promise<boolean> {
    const { id, conversationId, createdAt, senderDeviceId } = message;
    const writtenAt = madeAt(id) ?? Date.parse(createdAt);
    const isTheirs = eq(holders.conversationId, conversationId);
    const isOther = senderDeviceId !== this.deviceId;
    const writer = isOther ? eq(holders.writerDeviceId, senderDeviceId ?? '') : isNull(holders.writerDeviceId);
    const isTold = !isOther || (await this.db.select({ id: holders.id }).from(holders).where(and(isTheirs, writer)).limit(1)).length > 0;
    const times = await this.db
      .select()
      .from(holders)
      .where(and(isTheirs, eq(holders.userId, userId), isTold ? writer : isNull(holders.writerDeviceId)));
    const isIn = times.some(({ since, until }) => since <= writtenAt + UNDER_WAY_MS && writtenAt <= (until ?? writtenAt));
    return isIn && (isTold || this.hasStayed(conversationId, userId, writtenAt));
  }

  /** Those of the group's other members for whom a message of the person was, unless all of them could read it, or nobody knows by now. */
  async readersOf({
    id,
    conversationId,
    senderId,
    createdAt,
    senderDeviceId,
  }: Written & Pick<Message, 'senderId'>): Promise<string[] | undefined> {
    const writtenAt = madeAt(id) ?? Date.parse(createdAt);
    const writer = senderDeviceId === this.deviceId ? isNull(holders.writerDeviceId) : eq(holders.writerDeviceId, senderDeviceId ?? '');
    const isMember = and(
      eq(participants.conversationId, conversationId),
      eq(participants.status, 'active'),
      ne(participants.userId, senderId),
    );
    const [times, members] = await Promise.all([
      this.db
        .select()
        .from(holders)
        .where(and(eq(holders.conversationId, conversationId), writer, ne(holders.userId, senderId))),
      this.db.select({ userId: participants.userId }).from(participants).where(isMember),
    ]);
    const begun = times.filter(({ since }) => since <= writtenAt + UNDER_WAY_MS);
    const had = new Set(begun.flatMap(({ userId, until }) => (writtenAt <= (until ?? writtenAt) ? userId : [])));
    const readers = members.flatMap(({ userId }) => (had.has(userId) ? userId : []));
    return begun.length && readers.length < members.length ? readers : undefined;
  }

  /** An older version of the other device says nothing of its holders. Then the member's row tells whether they have been out since. */
  private async hasStayed(conversationId: string, userId: string, writtenAt: number) {
    const isTheirs = and(eq(participants.conversationId, conversationId), eq(participants.userId, userId));
    const [place] = await this.db.select({ joinedAt: participants.joinedAt }).from(participants).where(isTheirs).limit(1);
    return !(Date.parse(place?.joinedAt ?? '') > writtenAt + UNDER_WAY_MS);
  }
}

/** Those who get what this device writes now. */
const getsAll = (conversationId: string) =>
  and(eq(holders.conversationId, conversationId), isNull(holders.writerDeviceId), isNull(holders.until));

const isTime = (value: unknown) => typeof value === 'number' && Number.isSafeInteger(value);

const readTimes = (told: unknown): HoldersTimes =>
  (Array.isArray(told) ? told : []).flatMap((time) => {
    const [since, until, userIds] = Array.isArray(time) ? time : [];
    const isWhole = isTime(since) && (until === null || isTime(until)) && Array.isArray(userIds);
    return isWhole ? [[since, until, userIds.filter(isId)]] : [];
  });
