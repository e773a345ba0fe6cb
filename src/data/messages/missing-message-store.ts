import { and, asc, eq, inArray, isNotNull, isNull, lte, min, sql } from 'drizzle-orm';
import type { PowerSyncInstance } from '../database';
import { type MissingMessage, missingMessages as missing } from '../schema/messages';

/** A missing edit is written down under its message's id with this ending. */
export const EDIT = ':edit';
const ITS_MESSAGE = `substr(m.id, 1, length(m.id) - ${EDIT.length})`;
/** What was said before the device was signed in, under the id of the newest message with this ending: nobody is asked for that one. */
export const EARLIER = ':earlier';
const ITSELF = `replace(m.id, '${EARLIER}', '')`;
/** Whether an id belongs to such a row. Of a message that bore one, its author could rewrite another message with it, or keep its correction away. */
export const isRowOfItsOwn = (id: string) => id.includes(EDIT) || id.includes(EARLIER);

type Place = Pick<MissingMessage, 'conversationId' | 'senderId'>;

/** Edits know their time in milliseconds. */
const MADE_AT = 'CAST(round((julianday(m.created_at) - 2440587.5) * 86400000) AS INTEGER)';

/**
 * Whether a missing message has arrived. One that the person removed, or that its author took back, counts too. An edit is awaited until its
 * message has a text as new as that: a copy from before may still come, out of a backup or from another device.
 */
const IS_HERE = `(CASE m.kind WHEN 'edit' THEN EXISTS (SELECT 1 FROM messages WHERE id = ${ITS_MESSAGE}
    AND (deleted_at IS NOT NULL OR edit_history ->> '$[#-1].editedAt' >= ${MADE_AT}))
    OR EXISTS (SELECT 1 FROM deleted_messages WHERE id = ${ITS_MESSAGE})
    OR EXISTS (SELECT 1 FROM taken_back WHERE id = ${ITS_MESSAGE} AND sender_id = m.sender_id)
  WHEN 'late' THEN NOT EXISTS (SELECT 1 FROM messages WHERE id = ${ITS_MESSAGE} AND deleted_at IS NULL)
  ELSE EXISTS (SELECT 1 FROM messages WHERE id = ${ITSELF}) OR EXISTS (SELECT 1 FROM deleted_messages WHERE id = ${ITSELF})
    OR EXISTS (SELECT 1 FROM taken_back WHERE id = ${ITSELF} AND sender_id = m.sender_id) END)`;

/** An edit is asked for once there is something to correct. */
const IS_ASKED_FOR = `(kind <> 'edit' OR EXISTS (SELECT 1 FROM messages WHERE id = ${ITS_MESSAGE.replaceAll('m.id', 'missing_messages.id')}))`;

/** Whoever is blocked would learn from the question that this device is on. */
const IS_OF_BLOCKED = 'sender_id IN (SELECT contact_user_id FROM contacts WHERE is_blocked)';

/**
 * Stand among the devices that have nothing to give, of which none is called so: somebody couldn't be asked since they, or the person, were
 * out of the conversation; and they are back since.
 */
export const [WAS_OUT, IS_BACK] = ['', ' '] as const;
const IS_SHUT_OUT = and(isNull(missing.askAt), eq(missing.refusedBy, [WAS_OUT]));

/**
 * What has arrived and can't be opened. Taking messages in costs nothing more for it: whatever is here by now counts as arrived, and is
 * struck off when somebody looks.
 */
export class MissingMessageStore {
  constructor(private readonly instance: PowerSyncInstance) {}

  /** Rows that are there already keep their state. */
  async keep(rows: MissingMessage[]) {
    await this.instance.powerSync.execute(
      `INSERT INTO missing_messages (id, kind, conversation_id, sender_id, sender_device_id, created_at, refused_by, tries, ask_at)
       SELECT value ->> 'id', value ->> 'kind', value ->> 'conversationId', value ->> 'senderId', value ->> 'senderDeviceId',
         value ->> 'createdAt', value -> 'refusedBy', value ->> 'tries', value ->> 'askAt'
       FROM json_each(?) WHERE NOT EXISTS (SELECT 1 FROM missing_messages WHERE id = value ->> 'id')`,
      [JSON.stringify(rows)],
    );
  }

  async get(id: string): Promise<MissingMessage | undefined> {
    const [row] = await this.instance.db.select().from(missing).where(eq(missing.id, id)).limit(1);
    return row;
  }

  async change(id: string, changes: Partial<Pick<MissingMessage, 'refusedBy' | 'tries' | 'askAt'>>) {
    await this.instance.db.update(missing).set(changes).where(eq(missing.id, id));
  }

  /** The new text is here, and replaces one that stood there for long. */
  async cameLate(id: string) {
    await this.instance.db.update(missing).set({ kind: 'late', askAt: null }).where(eq(missing.id, id));
  }

  async drop(id: string) {
    await this.instance.db.delete(missing).where(eq(missing.id, id));
  }

  /** Which of these are written down. */
  async among(ids: string[]): Promise<MissingMessage[]> {
    return ids.length ? this.instance.db.select().from(missing).where(inArray(missing.id, ids)).execute() : [];
  }

  /** Whoever was asked before is asked again now, but for those who have nothing. */
  async askAnew(now: number) {
    await this.instance.db.update(missing).set({ askAt: now }).where(isNotNull(missing.askAt));
  }

  /** Nobody can be asked for this until somebody is back in the conversation. */
  shutOut = (id: string) => this.change(id, { askAt: null, refusedBy: [WAS_OUT] });

  /** Where something is `shutOut`, and who has written it. */
  shut = (): Promise<Place[]> =>
    this.instance.db
      .selectDistinct({ conversationId: missing.conversationId, senderId: missing.senderId })
      .from(missing)
      .where(IS_SHUT_OUT)
      .execute();

  /** They are back there: it is asked for from the beginning. */
  async letIn({ conversationId, senderId }: Place, askAt: number) {
    await this.instance.db
      .update(missing)
      .set({ askAt, tries: 0, refusedBy: [IS_BACK] })
      .where(and(eq(missing.conversationId, conversationId), eq(missing.senderId, senderId), IS_SHUT_OUT));
  }

  /** The messages of a conversation whose author the person has blocked since. */
  async ofBlocked(conversationId: string, userId: string): Promise<Set<string>> {
    const rows = await this.instance.powerSync.getAll<{ id: string }>(
      `SELECT id FROM missing_messages WHERE conversation_id = ? AND sender_id IN
       (SELECT contact_user_id FROM contacts WHERE owner_user_id = ? AND is_blocked)`,
      [conversationId, userId],
    );
    return new Set(rows.map(({ id }) => id.replace(/:edit$/, '')));
  }

  /** What is to be asked for by now, in the order of writing. */
  due = (now: number, limit: number): Promise<MissingMessage[]> =>
    this.instance.db
      .select()
      .from(missing)
      .where(and(lte(missing.askAt, now), sql.raw(IS_ASKED_FOR), sql.raw(`NOT ${IS_OF_BLOCKED}`)))
      .orderBy(asc(missing.id))
      .limit(limit)
      .execute();

  /** When the next one is to be asked for. */
  async next(): Promise<number | null> {
    const [row] = await this.instance.db
      .select({ next: min(missing.askAt) })
      .from(missing)
      .where(and(isNotNull(missing.askAt), sql.raw(IS_ASKED_FOR), sql.raw(`NOT ${IS_OF_BLOCKED}`)));
    return row?.next ?? null;
  }

  /** Whether there are edits of messages that have yet to come. */
  async awaitsCopies(): Promise<boolean> {
    const [row] = await this.instance.db
      .select({ id: missing.id })
      .from(missing)
      .where(sql.raw(`NOT ${IS_ASKED_FOR}`))
      .limit(1);
    return row !== undefined;
  }

  /** Those of a conversation that can't be read yet, or never. */
  async of(conversationId: string): Promise<MissingMessage[]> {
    return (await this.toTell(conversationId)).filter(({ kind }) => kind !== 'edit' && kind !== 'late');
  }

  /** The same, with the new texts that nobody gives any more for messages that are here, and those that came late. */
  async toTell(conversationId: string): Promise<MissingMessage[]> {
    const rows = await this.instance.db.select().from(missing).where(eq(missing.conversationId, conversationId)).execute();
    if (!rows.length) return rows;
    const here = await this.instance.powerSync.getAll<{ id: string }>(
      `SELECT id FROM missing_messages m WHERE conversation_id = ? AND ${IS_HERE}`,
      [conversationId],
    );
    const ids = new Set(here.map(({ id }) => id));
    return rows.filter(({ id, kind, askAt }) => kind !== 'key' && (kind !== 'edit' || askAt === null) && !ids.has(id));
  }

  /** The newest message of those that were written before the person came to this device, and that are only elsewhere. */
  async earlier(conversationId: string): Promise<Pick<MissingMessage, 'id' | 'createdAt'> | undefined> {
    const row = (await this.of(conversationId)).find(({ kind }) => kind === 'earlier');
    return row && { id: row.id.replace(EARLIER, ''), createdAt: row.createdAt };
  }

  /** Strikes off what is here by now, and keys that nothing waits for. */
  forgetArrived(): Promise<void> {
    return this.instance.powerSync.writeTransaction(async (tx) => {
      const here = await tx.getAll<{ id: string }>(
        `SELECT id FROM missing_messages m WHERE ${IS_HERE}
         OR kind = 'key' AND tries > 0 AND NOT EXISTS (SELECT 1 FROM pending_group_messages p
           WHERE p.conversation_id = m.conversation_id AND p.sender_user_id = m.sender_id AND p.sender_device_id = m.sender_device_id)`,
      );
      const ids = here.map(({ id }) => id);
      if (ids.length) await tx.execute('DELETE FROM missing_messages WHERE id IN (SELECT value FROM json_each(?))', [JSON.stringify(ids)]);
    });
  }
}
