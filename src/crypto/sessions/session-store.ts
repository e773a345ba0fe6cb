import { and, eq, inArray, sql } from 'drizzle-orm';
import type { Queries } from '@/data/database';
import { signalSessions as sessions } from '@/data/schema/keys';
import { clock } from '@/platform/basics/clock';
import { simpleUuid } from '@/platform/basics/ids';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';

/** A remote device, by the decimal text of its number in the pairwise protocol. */
export type SessionAddress = { userId: string; deviceId: string };
export type StoredSession = { recipientUserId: string; recipientDeviceId: string; sessionState: string };

const at = ({ userId, deviceId }: SessionAddress) => and(eq(sessions.recipientUserId, userId), eq(sessions.recipientDeviceId, deviceId));

/** The pairwise sessions of this device. What a record holds is the protocol's own business. */
export class SignalSessionStore {
  constructor(private readonly db: Queries) {}

  async loadSession(address: SessionAddress): Promise<unknown> {
    const [row] = await this.db.select({ state: sessions.sessionState }).from(sessions).where(at(address)).limit(1);
    return row && read(row.state);
  }

  async storeSession(address: SessionAddress, record: unknown) {
    const sessionState = write(record);
    const now = clock.iso();
    const times = { createdAt: now, updatedAt: now };
    // One statement replaces a session, so that a failure leaves the former one and no moment is without any.
    const replaced = await this.db
      .update(sessions)
      .set({ sessionState, ...times })
      .where(at(address))
      .returning({ id: sessions.id });
    if (replaced.length > 0) return;
    await this.db
      .insert(sessions)
      .values({ id: simpleUuid(), recipientUserId: address.userId, recipientDeviceId: address.deviceId, sessionState, ...times });
  }

  /** For who changes many sessions at once: all with these users' devices, each with the id of its row. */
  async loadSessionsWith(userIds: string[]): Promise<(SessionAddress & { id: string; session: unknown })[]> {
    const rows = await this.db
      .select({ id: sessions.id, userId: sessions.recipientUserId, deviceId: sessions.recipientDeviceId, state: sessions.sessionState })
      .from(sessions)
      .where(inArray(sessions.recipientUserId, userIds));
    return rows.map(({ state, ...row }) => ({ ...row, session: read(state) }));
  }

  /** Writes rows that `loadSessionsWith` gave, and new ones without an id, in one statement each. */
  async storeSessions(changed: (SessionAddress & { id?: string; session: unknown })[]) {
    const now = clock.iso();
    const times = { createdAt: now, updatedAt: now };
    const known = changed.filter(({ id }) => id);
    const added = changed.filter(({ id }) => !id);
    if (known.length > 0) {
      const states = known.map(({ id, session }) => sql`when ${id} then ${write(session)}`);
      await this.db
        .update(sessions)
        .set({ sessionState: sql`case ${sessions.id} ${sql.join(states, sql` `)} end`, ...times })
        .where(
          inArray(
            sessions.id,
            known.map(({ id }) => id as string),
          ),
        );
    }
    if (added.length > 0)
      await this.db.insert(sessions).values(
        added.map(({ userId, deviceId, session }) => ({
          id: simpleUuid(),
          recipientUserId: userId,
          recipientDeviceId: deviceId,
          sessionState: write(session),
          ...times,
        })),
      );
  }

  async containsSession(address: SessionAddress): Promise<boolean> {
    const found = await this.db.select({ id: sessions.id }).from(sessions).where(at(address)).limit(1);
    return found.length > 0;
  }

  async deleteSession(address: SessionAddress) {
    await this.db.delete(sessions).where(at(address));
  }

  async deleteAllSessionsForUser(userId: string) {
    await this.db.delete(sessions).where(eq(sessions.recipientUserId, userId));
  }

  async getSessionDeviceIds(userId: string): Promise<string[]> {
    const rows = await this.db.select({ deviceId: sessions.recipientDeviceId }).from(sessions).where(eq(sessions.recipientUserId, userId));
    return rows.map((row) => row.deviceId);
  }

  /** @public */
  async getSessionsForUser(userId: string): Promise<{ deviceId: string; session: unknown }[]> {
    const rows = await this.db
      .select({ deviceId: sessions.recipientDeviceId, state: sessions.sessionState })
      .from(sessions)
      .where(eq(sessions.recipientUserId, userId));
    return rows.map(({ deviceId, state }) => ({ deviceId, session: read(state) }));
  }

  /** @public */
  getSessionCount = (): Promise<number> => this.db.$count(sessions);

  /** The stored texts as they stand, for the key backup. */
  async getAllSessions(): Promise<StoredSession[]> {
    return this.db
      .select({
        recipientUserId: sessions.recipientUserId,
        recipientDeviceId: sessions.recipientDeviceId,
        sessionState: sessions.sessionState,
      })
      .from(sessions);
  }

  /** Expects that no session is stored for these addresses. @public */
  async importSessions(stored: StoredSession[]) {
    if (stored.length === 0) return;
    const now = clock.iso();
    await this.db.insert(sessions).values(stored.map((session) => ({ ...session, id: simpleUuid(), createdAt: now, updatedAt: now })));
  }

  /** @public */
  async deleteAllSessions() {
    await this.db.delete(sessions);
  }
}

/** Binary values travel through JSON as tagged base64. A record that is text already is quoted and comes back the same. */
function write(record: unknown): string {
  return JSON.stringify(record, (_name, value) => {
    if (value instanceof ArrayBuffer) return { __type: 'ArrayBuffer', data: toBase64(new Uint8Array(value)) };
    if (value instanceof Uint8Array) return { __type: 'Uint8Array', data: toBase64(value) };
    return value;
  });
}

function read(state: string): unknown {
  return JSON.parse(state, (_name, value) => {
    if (value?.__type === 'ArrayBuffer') return fromBase64(value.data).buffer;
    if (value?.__type === 'Uint8Array') return fromBase64(value.data);
    return value;
  });
}
