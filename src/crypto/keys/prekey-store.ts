import { and, desc, eq, inArray, isNull, lt, max } from 'drizzle-orm';
import type { Queries } from '@/data/database';
import { signalPrekeys as prekeys, signalSignedPrekey as signedPrekeys } from '@/data/schema/keys';
import { clock } from '@/platform/basics/clock';
import { simpleUuid } from '@/platform/basics/ids';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import { SIGNAL_CONFIG } from '../constants';
import { E2EError } from '../e2e-error';
import type { PreKey } from '../signal/keys';
import type { KeyPair } from '../signal/primitives';
import { type PrivateKeys, privatePreKeys, privateSignedPreKeys } from './private-key-map';

export type PublicPreKey = { keyId: number; publicKey: string };
export type SignedPublicPreKey = PublicPreKey & { signature: string };

const DAY = 86_400_000;
const ROWS_PER_INSERT = 50;

export const privateHalves = (keys: PreKey[]): PrivateKeys =>
  Object.fromEntries(keys.map(({ keyId, keyPair }) => [keyId, toBase64(keyPair.privKey)]));

export function preKeyRows(keys: PreKey[]): (typeof prekeys.$inferInsert)[] {
  const createdAt = clock.iso();
  return keys.map(({ keyId, keyPair }) => ({ id: simpleUuid(), prekeyId: keyId, publicKey: toBase64(keyPair.pubKey), createdAt }));
}

export async function insertPreKeys(db: Queries, rows: (typeof prekeys.$inferInsert)[]) {
  for (let at = 0; at < rows.length; at += ROWS_PER_INSERT) await db.insert(prekeys).values(rows.slice(at, at + ROWS_PER_INSERT));
}

export const signedPreKeyRow = ({ keyId, keyPair, signature }: PreKey & { signature: Uint8Array }): typeof signedPrekeys.$inferInsert => ({
  id: simpleUuid(),
  prekeyId: keyId,
  publicKey: toBase64(keyPair.pubKey),
  signature: toBase64(signature),
  createdAt: clock.iso(),
  expiresAt: new Date(clock.now() + SIGNAL_CONFIG.SIGNED_PREKEY_ROTATION_DAYS * DAY).toISOString(),
});

/**
 * The one-time prekeys of this device. Rows keep the public halves, consumed ones included, so that no number is given out twice; the key
 * store keeps the private halves until they are used.
 */
export class SignalPreKeyStore {
  readonly arrayBufferToBase64 = toBase64;
  readonly base64ToArrayBuffer = fromBase64;

  constructor(private readonly db: Queries) {}

  async loadPreKey(keyId: number): Promise<KeyPair> {
    const [row] = await this.db.select({ publicKey: prekeys.publicKey }).from(prekeys).where(eq(prekeys.prekeyId, keyId)).limit(1);
    if (!row) throw new E2EError(`PreKey ${keyId} not found`, 'PREKEY_NOT_FOUND');
    const privKey = (await privatePreKeys.read())[keyId];
    if (!privKey) throw new E2EError(`PreKey ${keyId} private key not found in Keychain`, 'PREKEY_NOT_FOUND');
    return { pubKey: fromBase64(row.publicKey), privKey: fromBase64(privKey) };
  }

  storePreKey = (keyId: number, keyPair: KeyPair) => this.storePreKeys([{ keyId, keyPair }]);

  async storePreKeys(added: PreKey[]) {
    await privatePreKeys.add(privateHalves(added));
    await insertPreKeys(this.db, preKeyRows(added));
  }

  /** @public */
  async containsPreKey(keyId: number): Promise<boolean> {
    return (await this.db.$count(prekeys, eq(prekeys.prekeyId, keyId))) > 0;
  }

  /** The key is used up: its row stays, its private half goes. */
  async removePreKey(keyId: number) {
    await this.db.update(prekeys).set({ consumedAt: clock.iso() }).where(eq(prekeys.prekeyId, keyId));
    await privatePreKeys.remove([keyId]);
  }

  async markUploaded(keyIds: number[]) {
    await this.db.update(prekeys).set({ uploadedAt: clock.iso() }).where(inArray(prekeys.prekeyId, keyIds));
  }

  /** When the key server last had them all; nothing while one of them has never been there. */
  async getPublishedAt(): Promise<string | undefined> {
    const unpublished = await this.db.$count(prekeys, and(isNull(prekeys.consumedAt), isNull(prekeys.uploadedAt)));
    const [row] = await this.db.select({ latest: max(prekeys.uploadedAt) }).from(prekeys);
    return unpublished > 0 ? undefined : (row?.latest ?? undefined);
  }

  async markUnpublished() {
    await this.db.update(prekeys).set({ uploadedAt: null });
  }

  getAvailableCount = (): Promise<number> => this.db.$count(prekeys, isNull(prekeys.consumedAt));

  async getMaxPrekeyId(): Promise<number> {
    const [row] = await this.db.select({ largest: max(prekeys.prekeyId) }).from(prekeys);
    return row?.largest ?? 0;
  }

  async getAvailablePreKeys(): Promise<PublicPreKey[]> {
    return this.db.select({ keyId: prekeys.prekeyId, publicKey: prekeys.publicKey }).from(prekeys).where(isNull(prekeys.consumedAt));
  }

  async deleteAllPreKeys() {
    await this.db.delete(prekeys);
    await privatePreKeys.clear();
  }
}

/** The prekeys that the identity key has signed. The newest is the published one; older ones still open messages on their way. */
export class SignalSignedPreKeyStore {
  readonly arrayBufferToBase64 = toBase64;
  readonly base64ToArrayBuffer = fromBase64;

  constructor(private readonly db: Queries) {}

  async loadSignedPreKey(keyId: number): Promise<KeyPair> {
    const [row] = await this.db
      .select({ publicKey: signedPrekeys.publicKey })
      .from(signedPrekeys)
      .where(eq(signedPrekeys.prekeyId, keyId))
      .limit(1);
    if (!row) throw new E2EError(`Signed PreKey ${keyId} not found`, 'PREKEY_NOT_FOUND');
    const privKey = (await privateSignedPreKeys.read())[keyId];
    if (!privKey) throw new E2EError(`Signed PreKey ${keyId} private key not found in Keychain`, 'PREKEY_NOT_FOUND');
    return { pubKey: fromBase64(row.publicKey), privKey: fromBase64(privKey) };
  }

  async storeSignedPreKey(keyId: number, keyPair: KeyPair, signature: Uint8Array) {
    await privateSignedPreKeys.add(privateHalves([{ keyId, keyPair }]));
    await this.db.insert(signedPrekeys).values(signedPreKeyRow({ keyId, keyPair, signature }));
  }

  /** @public */
  async containsSignedPreKey(keyId: number): Promise<boolean> {
    return (await this.db.$count(signedPrekeys, eq(signedPrekeys.prekeyId, keyId))) > 0;
  }

  /** @public */
  async removeSignedPreKey(keyId: number) {
    await this.db.delete(signedPrekeys).where(eq(signedPrekeys.prekeyId, keyId));
    await privateSignedPreKeys.remove([keyId]);
  }

  /** Gives how many were deleted. */
  async pruneOldSignedPreKeys(days: number = SIGNAL_CONFIG.SIGNED_PREKEY_RETENTION_DAYS): Promise<number> {
    const cutOff = new Date(clock.now() - days * DAY).toISOString();
    const pruned = await this.db
      .delete(signedPrekeys)
      .where(lt(signedPrekeys.createdAt, cutOff))
      .returning({ keyId: signedPrekeys.prekeyId });
    if (pruned.length > 0) await privateSignedPreKeys.remove(pruned.map(({ keyId }) => keyId));
    return pruned.length;
  }

  /** @public */
  async getCurrentSignedPreKey(): Promise<KeyPair | undefined> {
    const current = await this.newest();
    return current && this.loadSignedPreKey(current.prekeyId);
  }

  async needsRotation(): Promise<boolean> {
    const current = await this.newest();
    return !current || clock.now() - Date.parse(current.createdAt) >= SIGNAL_CONFIG.SIGNED_PREKEY_ROTATION_DAYS * DAY;
  }

  /** Whether the current one was there at that time. */
  async existedAt(time: string): Promise<boolean> {
    const current = await this.newest();
    return current !== undefined && current.createdAt <= time;
  }

  async getNextSignedPreKeyId(): Promise<number> {
    const [row] = await this.db.select({ largest: max(signedPrekeys.prekeyId) }).from(signedPrekeys);
    return (row?.largest ?? 0) + 1;
  }

  async getForUpload(): Promise<SignedPublicPreKey | undefined> {
    const current = await this.newest();
    return current && { keyId: current.prekeyId, publicKey: current.publicKey, signature: current.signature };
  }

  async deleteAllSignedPreKeys() {
    await this.db.delete(signedPrekeys);
    await privateSignedPreKeys.clear();
  }

  private async newest() {
    const [row] = await this.db.select().from(signedPrekeys).orderBy(desc(signedPrekeys.createdAt)).limit(1);
    return row;
  }
}
