import { and, eq, inArray, isNull, sql } from 'drizzle-orm';
import type { Queries } from '@/data/database';
import { signalIdentity as identity, signalTrustState as trust } from '@/data/schema/keys';
import { clock } from '@/platform/basics/clock';
import { idsFrom, simpleUuid } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import { primitives } from '@/platform/crypto/crypto';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { secrets } from '@/platform/storage/secrets';
import { SIGNAL_KEYCHAIN } from '../constants';
import { E2EError } from '../e2e-error';
import type { KeyPair } from '../signal/primitives';

const { IDENTITY_KEY } = SIGNAL_KEYCHAIN;

/** The identity as the key store keeps it, with both keys as base64. */
export type StoredIdentity = { pubKey: string; privKey: string; registrationId: number };
export type TrustState = { trustLevel: 'unverified' | 'verified'; fingerprint: string; firstSeenAt: string; verifiedAt: string | null };

type TrustRow = typeof trust.$inferSelect;

/** The identity under which a device was last met. */
export type KnownIdentity = Pick<TrustState, 'trustLevel' | 'fingerprint' | 'verifiedAt'> &
  Pick<TrustRow, 'id' | 'userId' | 'deviceId' | 'needsAgreement' | 'unansweredFrom' | 'readUntil' | 'closedUntil' | 'changedAt'>;

type Trusted = Pick<TrustState, 'trustLevel' | 'fingerprint'> | undefined;

/** A device that was never met is trusted. */
export const isTrusted = (known: Trusted, fingerprint: string) => !known || known.fingerprint === fingerprint;

/** A former identity may have messages on their way, until the person has verified the present one. */
export const mayStillWrite = (known: Trusted, fingerprint: string) => known?.trustLevel !== 'verified' || known.fingerprint === fingerprint;

/** Whether the person has compared numbers with whom these belong to. An identity that comes later needs their agreement, and so do all after it. */
export const areCompared = (known: Pick<KnownIdentity, 'verifiedAt' | 'needsAgreement'>[]) =>
  known.some(({ verifiedAt, needsAgreement }) => verifiedAt || needsAgreement);

const isLocal = eq(identity.id, 'local');
/** so long a message may be on its way to a device that is there */
const UNDER_WAY_MS = 10_000;
const shortlyBefore = () => idsFrom(clock.now() - UNDER_WAY_MS);

/**
 * Whether a message was read under a former identity, and is withheld from this one. For the writer's own devices that goes by when the text
 * left: on one of them all of it has been read.
 */
export function isClosed({ closedUntil, changedAt }: Pick<TrustRow, 'closedUntil' | 'changedAt'>, messageId: string, leftAt?: number) {
  if (leftAt === undefined) return closedUntil !== null && messageId <= closedUntil;
  return changedAt !== null && leftAt < changedAt - UNDER_WAY_MS;
}

/** when each device was last heard in a group */
const heard = new WeakMap<Queries, Map<string, number>>();
const latest = (messageIds: (string | null)[]) => messageIds.reduce((one, other) => ((other ?? '') > (one ?? '') ? other : one), null);

const of = (userId: string, deviceId: string) => and(eq(trust.userId, userId), eq(trust.deviceId, deviceId));

/** The first key of a wrong length, the private one before the public one. */
function wrongLength({ privKey, pubKey }: KeyPair) {
  if (privKey.length !== 32) return { name: 'private', field: 'privKey', length: privKey.length, expected: 32 };
  if (pubKey.length !== 33) return { name: 'public', field: 'pubKey', length: pubKey.length, expected: 33 };
  return undefined;
}

/**
 * This device's identity, and the identity under which each remote device was last met. A device's first identity is trusted. A later one
 * takes its place when a session is built anew, and costs the device its "verified" mark.
 */
export class SignalIdentityKeyStore {
  readonly arrayBufferToBase64 = toBase64;
  readonly base64ToArrayBuffer = fromBase64;

  constructor(private readonly db: Queries) {}

  async getIdentityKeyPair(): Promise<KeyPair> {
    const entry = await secrets.read(IDENTITY_KEY);
    if (!entry) throw new E2EError('Identity key not found in Keychain', 'IDENTITY_KEY_NOT_FOUND');
    const stored: StoredIdentity = JSON.parse(entry);
    const pair = { pubKey: fromBase64(stored.pubKey), privKey: fromBase64(stored.privKey) };
    const wrong = wrongLength(pair);
    if (wrong) {
      log.error(`[SignalIdentityKeyStore] Invalid ${wrong.field} length: ${wrong.length}, expected ${wrong.expected}`);
      throw new E2EError(`Invalid ${wrong.name} key length: ${wrong.length}`, 'IDENTITY_KEY_NOT_FOUND');
    }
    return pair;
  }

  /** The public half from the database: messages on an established session need no look into the key store. */
  async getIdentityKey(): Promise<Bytes> {
    const [row] = await this.db.select({ key: identity.identityKeyPublic }).from(identity).where(isLocal).limit(1);
    if (!row) throw new E2EError('Identity key not found in the database', 'IDENTITY_KEY_NOT_FOUND');
    return fromBase64(row.key);
  }

  async getLocalRegistrationId(): Promise<number> {
    const [row] = await this.db.select({ registrationId: identity.registrationId }).from(identity).where(isLocal).limit(1);
    if (!row) throw new E2EError('Registration ID not found', 'REGISTRATION_ID_NOT_FOUND');
    return row.registrationId;
  }

  /** Fails when the key store can't be read: taken for "none", that would cost the device its identity. */
  async hasLocalIdentity(): Promise<boolean> {
    return (await secrets.read(IDENTITY_KEY)) !== null;
  }

  /** @public */
  async saveLocalIdentity(pair: KeyPair, registrationId: number) {
    const wrong = wrongLength(pair);
    if (wrong) throw new E2EError(`Cannot save invalid ${wrong.name} key length: ${wrong.length}`, 'IDENTITY_KEY_NOT_FOUND');
    const stored: StoredIdentity = { pubKey: toBase64(pair.pubKey), privKey: toBase64(pair.privKey), registrationId };
    await secrets.write(IDENTITY_KEY, IDENTITY_KEY, JSON.stringify(stored), 'first-unlock');
    const row = { registrationId, identityKeyPublic: stored.pubKey };
    const updated = await this.db.update(identity).set(row).where(isLocal).returning({ id: identity.id });
    if (updated.length === 0) await this.db.insert(identity).values({ id: 'local', ...row, createdAt: clock.iso() });
  }

  /** The number that outlives the database. Nothing when the entry holds none; a key store that can't be read is a failure. */
  async getRegistrationIdFromKeychain(): Promise<number | undefined> {
    const entry = await secrets.read(IDENTITY_KEY);
    if (!entry) return undefined;
    try {
      const registrationId = Number(JSON.parse(entry).registrationId);
      return Number.isFinite(registrationId) ? registrationId : undefined;
    } catch (failure) {
      log.warn('[SignalIdentityKeyStore] Failed to read registration ID from Keychain:', failure);
      return undefined;
    }
  }

  /**
   * Answers whether the device was known under another identity. A person marked "verified" may as well get a device that was never met:
   * either way somebody else could be reading along.
   */
  async saveIdentity(userId: string, deviceId: string, identityKey: Uint8Array): Promise<boolean> {
    const fingerprint = this.computeFingerprint(identityKey);
    const devices = await this.getKnownIdentities([userId]);
    const known = devices.find((device) => device.deviceId === deviceId);
    if (known?.fingerprint === fingerprint) return false;
    // The same identity on another device: keys that were restored on a new phone keep their trust.
    const same = devices.find((device) => device.fingerprint === fingerprint);
    const identity = {
      identityKeyFingerprint: fingerprint,
      trustLevel: same?.trustLevel ?? 'unverified',
      verifiedAt: same?.verifiedAt ?? null,
      needsAgreement: same ? same.needsAgreement : areCompared(devices),
      unansweredFrom: null,
      readUntil: null,
      // What one device of the person has read needn't be given to any other.
      closedUntil: same ? same.closedUntil : latest(devices.flatMap(({ readUntil, closedUntil }) => [readUntil, closedUntil])),
      changedAt: same ? same.changedAt : known ? clock.now() : null,
    } as const;
    if (known) await this.db.update(trust).set(identity).where(of(userId, deviceId));
    else await this.db.insert(trust).values({ id: simpleUuid(), userId, deviceId, firstSeenAt: clock.iso(), ...identity });
    return known !== undefined;
  }

  /** The devices that were met, each once. */
  async getKnownIdentities(userIds: string[]): Promise<KnownIdentity[]> {
    const { id, userId, deviceId, trustLevel, verifiedAt, identityKeyFingerprint: fingerprint } = trust;
    const { needsAgreement, unansweredFrom, readUntil, closedUntil, changedAt } = trust;
    const rows = await this.db
      .select({
        id,
        userId,
        deviceId,
        trustLevel,
        verifiedAt,
        fingerprint,
        needsAgreement,
        unansweredFrom,
        readUntil,
        closedUntil,
        changedAt,
      })
      .from(trust)
      .where(inArray(userId, userIds));
    return [...new Map(rows.reverse().map((row) => [`${row.userId}.${row.deviceId}`, row])).values()];
  }

  /** A message leaves for devices that had answered all before it. */
  async noteWritten(ids: string[], messageId: string) {
    if (ids.length > 0) await this.db.update(trust).set({ unansweredFrom: messageId }).where(inArray(trust.id, ids));
  }

  /** Whoever answers has read the first of what was written since, and everything that had the time to arrive. */
  async noteAnswered(ids: string[]) {
    const readUntil = sql`max(coalesce(${trust.readUntil}, ''), coalesce(${trust.unansweredFrom}, ''), ${shortlyBefore()})`;
    const readNow = { readUntil, unansweredFrom: null };
    if (ids.length > 0) await this.db.update(trust).set(readNow).where(inArray(trust.id, ids));
  }

  /** At most once in a while: it is only told for what was written long enough ago anyway. */
  async noteHeard(userId: string, deviceId: string, isInGroup = true) {
    const known = heard.get(this.db) ?? new Map<string, number>();
    heard.set(this.db, known);
    const device = `${userId}.${deviceId}`;
    if (clock.now() - (known.get(device) ?? 0) < UNDER_WAY_MS) return;
    known.set(device, clock.now());
    await this.db
      .update(trust)
      .set({ readUntil: sql`max(coalesce(${trust.readUntil}, ''), ${shortlyBefore()})` })
      .where(and(of(userId, deviceId), isInGroup ? undefined : isNull(trust.unansweredFrom)));
  }

  /** From now on messages leave for these identities of the person, and for no others. The person's own devices are then beyond doubt. */
  async agree(userId: string, fingerprints: string[], isOwn = false) {
    const those = and(eq(trust.userId, userId), inArray(trust.identityKeyFingerprint, fingerprints));
    await this.db
      .update(trust)
      .set({
        needsAgreement: false,
        // That they have compared must outlast the identity that they compared with, or the next one would pass unasked.
        verifiedAt: sql`CASE WHEN ${trust.needsAgreement} THEN coalesce(${trust.verifiedAt}, ${clock.iso()}) ELSE ${trust.verifiedAt} END`,
        ...(isOwn && { trustLevel: 'verified' }),
      })
      .where(those);
  }

  /** Only answers. Whoever sees the device prove its identity records it with `saveIdentity`. */
  async isTrustedIdentity(userId: string, deviceId: string, identityKey: Uint8Array, _direction?: unknown): Promise<boolean> {
    return isTrusted(await this.getTrustState(userId, deviceId), this.computeFingerprint(identityKey));
  }

  async mayStillWrite(userId: string, deviceId: string, identityKey: Uint8Array): Promise<boolean> {
    return mayStillWrite(await this.getTrustState(userId, deviceId), this.computeFingerprint(identityKey));
  }

  async getTrustState(userId: string, deviceId: string): Promise<TrustState | undefined> {
    const [state] = await this.db
      .select({
        trustLevel: trust.trustLevel,
        fingerprint: trust.identityKeyFingerprint,
        firstSeenAt: trust.firstSeenAt,
        verifiedAt: trust.verifiedAt,
      })
      .from(trust)
      .where(of(userId, deviceId))
      .limit(1);
    return state;
  }

  /** Whether any device of the user has ever shown its identity. */
  async hasMet(userId: string): Promise<boolean> {
    return (await this.db.$count(trust, eq(trust.userId, userId))) > 0;
  }

  async setVerified(userId: string, deviceId: string, verified: boolean) {
    await this.db
      .update(trust)
      .set(
        verified
          ? { trustLevel: 'verified', verifiedAt: clock.iso(), needsAgreement: false }
          : { trustLevel: 'unverified', verifiedAt: null },
      )
      .where(of(userId, deviceId));
  }

  /** Whoever shows it again counts as new. */
  async forget({ userId, deviceId }: Pick<KnownIdentity, 'userId' | 'deviceId'>) {
    await this.db.delete(trust).where(of(userId, deviceId));
  }

  /**
   * Takes this device in among those that are known. The person's others that are there by now are as far beyond doubt as itself; of each
   * that comes later, or comes back with other keys, the person has to say that it's theirs.
   */
  async lookAround(userId: string, deviceId: string) {
    if ((await this.getKnownIdentities([userId])).some(({ trustLevel }) => trustLevel === 'verified')) return;
    await this.saveIdentity(userId, deviceId, await this.getIdentityKey());
    await this.db.update(trust).set({ trustLevel: 'verified', needsAgreement: false }).where(eq(trust.userId, userId));
  }

  /** The person compares numbers: from now on messages to a new device of their own wait for their agreement, too. */
  async vouchForItself(userId: string, deviceId: string) {
    await this.lookAround(userId, deviceId);
    await this.saveIdentity(userId, deviceId, await this.getIdentityKey());
    await this.setVerified(userId, deviceId, true);
  }

  async deleteLocalIdentity() {
    await secrets.remove(IDENTITY_KEY);
    await this.db.delete(identity).where(isLocal);
  }

  /** The first 16 bytes of the key's SHA-256, as hexadecimal digits. */
  computeFingerprint(identityKey: Uint8Array): string {
    return Array.from(primitives.sha256(identityKey).subarray(0, 16), (byte) => byte.toString(16).padStart(2, '0')).join('');
  }
}
