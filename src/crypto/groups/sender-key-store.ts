import { and, eq, sql } from 'drizzle-orm';
import type { Database, Queries } from '@/data/database';
import { signalSenderKeys as senderKeys } from '@/data/schema/keys';
import { updateOrInsert } from '@/data/update-or-insert';
import { clock } from '@/platform/basics/clock';
import { simpleUuid } from '@/platform/basics/ids';
import { once } from '@/platform/basics/once';
import { findSenderKey, type SenderKeyRecord } from './sender-key-record';

/** One sending device in one conversation. The device goes by the name that the server knows it by. */
export type SenderKeyAddress = { conversationId: string; senderUserId: string; senderDeviceId: string };
type SenderKeyRow = SenderKeyAddress & { senderKeyState: string };

const inConversation = (conversationId: string) => eq(senderKeys.conversationId, conversationId);
const ofUser = (conversationId: string, userId: string) => and(inConversation(conversationId), eq(senderKeys.senderUserId, userId));
const at = ({ conversationId, senderUserId, senderDeviceId }: SenderKeyAddress) =>
  and(ofUser(conversationId, senderUserId), eq(senderKeys.senderDeviceId, senderDeviceId));

const given = (column: keyof SenderKeyAddress) => eq(senderKeys[column], sql.placeholder(column));
const atGiven = and(given('conversationId'), given('senderUserId'), given('senderDeviceId'));

const device = {
  senderUserId: senderKeys.senderUserId,
  senderDeviceId: senderKeys.senderDeviceId,
  senderKeyState: senderKeys.senderKeyState,
};
const distinct = (ids: string[]) => [...new Set(ids.filter(Boolean))];

/** The group keys of this device and of every device that has handed it one. */
export class SignalSenderKeyStore {
  constructor(private readonly db: Database) {}

  // Every message reads a key and writes it again. Making these two statements anew takes nearly as long as running them.
  private readonly selectState = once(() =>
    this.db.select({ state: senderKeys.senderKeyState }).from(senderKeys).where(atGiven).limit(1).prepare(),
  );
  private readonly updateState = once(() =>
    this.db
      .update(senderKeys)
      .set({ senderKeyState: sql`${sql.placeholder('senderKeyState')}`, updatedAt: sql`${sql.placeholder('updatedAt')}` })
      .where(atGiven)
      .returning({ id: senderKeys.id })
      .prepare(),
  );

  async loadSenderKey(address: SenderKeyAddress): Promise<SenderKeyRecord | undefined> {
    const [row] = await this.selectState().execute(address);
    return row && JSON.parse(row.state);
  }

  async storeSenderKey(address: SenderKeyAddress, record: SenderKeyRecord) {
    const senderKeyState = JSON.stringify(record);
    const now = clock.iso();
    if ((await this.updateState().execute({ ...address, senderKeyState, updatedAt: now })).length > 0) return;
    const row = { id: simpleUuid(), ...address, senderKeyState, createdAt: now, updatedAt: now };
    await updateOrInsert(
      this.db,
      (db) => db.update(senderKeys).set({ senderKeyState, updatedAt: now }).where(at(address)).returning({ id: senderKeys.id }),
      (db) => db.insert(senderKeys).values(row).returning({ id: senderKeys.id }),
    );
  }

  /** Replaces a stored key by what the task makes of it, if it gives one, in one transaction with all that the task writes. */
  async updateSenderKey(
    address: SenderKeyAddress,
    task: (record: SenderKeyRecord | undefined, tx: Queries) => Promise<SenderKeyRecord | undefined>,
  ) {
    await this.db.transaction(async (tx) => {
      const [row] = await tx.select({ state: senderKeys.senderKeyState }).from(senderKeys).where(at(address)).limit(1);
      const next = await task(row && JSON.parse(row.state), tx);
      if (!next) return;
      await tx
        .update(senderKeys)
        .set({ senderKeyState: JSON.stringify(next), updatedAt: clock.iso() })
        .where(at(address));
    });
  }

  async containsSenderKey(address: SenderKeyAddress): Promise<boolean> {
    return (await this.db.$count(senderKeys, at(address))) > 0;
  }

  /** @public */
  async deleteSenderKey(address: SenderKeyAddress) {
    await this.db.delete(senderKeys).where(at(address));
  }

  async deleteSenderKeysForConversation(conversationId: string) {
    await this.db.delete(senderKeys).where(inConversation(conversationId));
  }

  async deleteSenderKeysForUser(conversationId: string, userId: string) {
    await this.db.delete(senderKeys).where(ofUser(conversationId, userId));
  }

  /** @public */
  async getSenderKeysForConversation(conversationId: string): Promise<Omit<SenderKeyRow, 'conversationId'>[]> {
    return this.db.select(device).from(senderKeys).where(inConversation(conversationId));
  }

  /** @public */
  async getSenderDeviceIdsForUser(conversationId: string, userId: string): Promise<string[]> {
    const rows = await this.db.select(device).from(senderKeys).where(ofUser(conversationId, userId));
    return distinct(rows.map((row) => row.senderDeviceId));
  }

  /** The devices that hold this key, as their current one or a former one. */
  async getSenderDeviceIdsBySenderKeyId(conversationId: string, userId: string, senderKeyId: number): Promise<string[]> {
    if (!Number.isFinite(senderKeyId)) return [];
    const rows = await this.db.select(device).from(senderKeys).where(ofUser(conversationId, userId));
    const holds = ({ senderKeyState }: { senderKeyState: string }) => {
      try {
        return findSenderKey(JSON.parse(senderKeyState), senderKeyId) !== undefined;
      } catch {
        return false;
      }
    };
    return distinct(rows.filter(holds).map((row) => row.senderDeviceId));
  }

  /** The stored texts as they stand, for the key backup. */
  async getAllSenderKeys(): Promise<SenderKeyRow[]> {
    return this.db.select({ conversationId: senderKeys.conversationId, ...device }).from(senderKeys);
  }

  /** Expects that no key is stored for these addresses. @public */
  async importSenderKeys(rows: SenderKeyRow[]) {
    if (rows.length === 0) return;
    const now = clock.iso();
    await this.db.insert(senderKeys).values(rows.map((row) => ({ ...row, id: simpleUuid(), createdAt: now, updatedAt: now })));
  }

  /** @public */
  async deleteAllSenderKeys() {
    await this.db.delete(senderKeys);
  }
}
