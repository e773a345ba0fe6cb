import { and, eq, sql } from 'drizzle-orm';
import type { Database, Queries } from '@/data/database';
import { signalDeviceKeys as deviceKeys, signalSenderKeys as senderKeys } from '@/data/schema/keys';
import { log } from '@/platform/basics/log';
import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { SignalIdentityKeyStore } from '../keys/identity-key-store';
import { fetchPreKeyBundle } from '../keys/key-server';
import { protocolPrimitives } from '../protocol';
import { fromBinary, toBinary } from '../signal/bytes';
import { fingerprint, type Identified } from '../signal/fingerprint';
import { openSession, readRecord } from '../signal/record';
import type { Device } from './device-address';
import { changeSessions, type Pairwise } from './session-changes';
import { SignalSessionStore } from './session-store';

/** In an order that both sides find. A person may have the same key on several devices. */
const joined = (keys: Bytes[]) => fromBinary([...new Set(keys.map(toBinary))].sort().join(''));

/** Those of the open sessions, in the order of the devices' names. */
async function identitiesOf(devices: Pairwise[]): Promise<Identity[] | undefined> {
  const identities: Identity[] = [];
  for (const { store, address } of devices) {
    const key = openSession(readRecord(await store.loadSession(address.toString())))?.indexInfo.remoteIdentityKey;
    if (!key || !(await store.isTrustedIdentity(address.toString(), fromBase64(key), 'sending'))) return undefined;
    identities.push({ userId: address.name, deviceId: String(address.deviceNumber), key });
  }
  return identities.sort((a, b) => (`${a.userId}.${a.deviceId}` < `${b.userId}.${b.deviceId}` ? -1 : 1));
}

/** Both sides must hash equally often, or their numbers differ. */
const ROUNDS = 5200;

type Identity = Device & { key: string };

/** What two devices of one person show, and the fingerprint of the other one's identity. */
export type DeviceNumber = { digits: string; identity: string };
/** so many digits of either device: whoever wants to stand between both would have to find a key for each */
const OF_EACH = 15;

/** What two people compare, and the devices with the identities that it stands for. */
export type SafetyNumber = { digits: string; isVerified: boolean; identities: Identity[] };

/** The number that two people compare to know that nobody stands between their devices. */
export class SafetyNumberService {
  private readonly identity: SignalIdentityKeyStore;

  constructor(
    private readonly db: Database,
    private readonly localUserId: string,
  ) {
    this.identity = new SignalIdentityKeyStore(db);
  }

  /**
   * Covers the identities that messages are encrypted for: on the person's devices and on this one's user's others, all of which are to be
   * given. Nothing while one of them is unknown.
   */
  async getSafetyNumber(userId: string, devices: Device[]): Promise<SafetyNumber | undefined> {
    const { pubKey } = await this.identity.getIdentityKeyPair();
    const known = await changeSessions(this.db, devices, async (pairwise, tx) => {
      const identities = await identitiesOf(devices.map(pairwise));
      const trusted = await new SignalIdentityKeyStore(tx).getKnownIdentities([userId]);
      return identities && { identities, trusted };
    });
    const keysOf = (id: string) =>
      (known?.identities ?? []).flatMap((identity) => (identity.userId === id ? fromBase64(identity.key) : []));
    const theirs = keysOf(userId);
    if (!known || !theirs.length) return undefined;
    const isVerified = ({ deviceId }: Device) => known.trusted.some((row) => row.deviceId === deviceId && row.trustLevel === 'verified');
    return {
      digits: await fingerprint(
        protocolPrimitives,
        ROUNDS,
        { id: this.localUserId, key: joined([pubKey, ...keysOf(this.localUserId)]) },
        { id: userId, key: joined(theirs) },
      ),
      isVerified: known.identities.every((identity) => identity.userId !== userId || isVerified(identity)),
      identities: known.identities,
    };
  }

  /** The same on both devices, unless somebody stands between them. Half as long as what two people compare: it's read off one screen onto another. */
  async getDeviceNumber(device: Device): Promise<DeviceNumber | undefined> {
    const { pubKey } = await this.identity.getIdentityKeyPair();
    const [other] = (await changeSessions(this.db, [device], (pairwise) => identitiesOf([pairwise(device)]))) ?? [];
    if (!other) return undefined;
    const key = fromBase64(other.key);
    const [ours, theirs] = [pubKey, key].map((key) => ({ id: this.localUserId, key })) as [Identified, Identified];
    const digits = await fingerprint(protocolPrimitives, ROUNDS, ours, theirs);
    const half = digits.length / 2;
    return { digits: digits.slice(0, OF_EACH) + digits.slice(half, half + OF_EACH), identity: this.identity.computeFingerprint(key) };
  }

  /** Marks exactly the identities that the number covers. Answers false, and marks nothing, when messages go to others by now. */
  setVerified(userId: string, { identities }: SafetyNumber, devices: Device[], verified: boolean): Promise<boolean> {
    return changeSessions(this.db, devices, async (pairwise, tx) => {
      if (JSON.stringify(await identitiesOf(devices.map(pairwise))) !== JSON.stringify(identities)) return false;
      const store = new SignalIdentityKeyStore(tx);
      for (const identity of identities) if (identity.userId === userId) await store.setVerified(userId, identity.deviceId, verified);
      if (verified) await this.forgetOthers(tx, userId, identities);
      return true;
    });
  }

  /**
   * The server could keep a device of either side to itself while they compare, and name it again afterwards. Whoever the number doesn't cover
   * is new from then on, so that the person is asked.
   */
  private async forgetOthers(tx: Queries, userId: string, identities: Identity[]) {
    const [store, sessions] = [new SignalIdentityKeyStore(tx), new SignalSessionStore(tx)];
    const keys = [await store.getIdentityKey(), ...identities.map(({ key }) => fromBase64(key))];
    const covered = new Set(keys.map((key) => store.computeFingerprint(key)));
    for (const device of await store.getKnownIdentities([userId, this.localUserId])) {
      if (covered.has(device.fingerprint)) continue;
      await store.forget(device);
      await sessions.deleteSession(device);
      // Nor does it speak on in groups before it has shown itself.
      const isTheirs = sql`${senderKeys.senderKeyState} ->> '$.identity' = ${device.fingerprint}`;
      await tx.delete(senderKeys).where(and(eq(senderKeys.senderUserId, device.userId), isTheirs));
    }
  }

  /** Whether messages to the device are encrypted for another identity than the published one, as after a reinstall. */
  async isOutdated(device: Device): Promise<boolean> {
    const identities = await changeSessions(this.db, [device], (pairwise) => identitiesOf([pairwise(device)]));
    const published = await this.getRemoteIdentityKey(device.userId, device.deviceId);
    return !identities || (published !== undefined && identities[0]?.key !== toBase64(published));
  }

  getRemoteIdentityKeyForDevice = (userId: string, deviceId: string) => this.getRemoteIdentityKey(userId, deviceId);

  /** The published key, from the local copy of the key directory or else from the server. The device goes by the server's name for it. */
  async getRemoteIdentityKey(userId: string, deviceId: string): Promise<Bytes | undefined> {
    const [row] = await this.db
      .select({ key: deviceKeys.identityKeyPublic })
      .from(deviceKeys)
      .where(and(eq(deviceKeys.userId, userId), eq(deviceKeys.deviceId, deviceId)))
      .limit(1);
    const known = this.toArrayBuffer(row?.key);
    if (this.isValidIdentityKey(known)) return known;
    const bundle = await fetchPreKeyBundle(userId, deviceId).catch((failure) => {
      log.warn('[SafetyNumberService] Failed to fetch pre-key bundle:', failure);
    });
    const published = this.toArrayBuffer(bundle?.identityKey);
    return this.isValidIdentityKey(published) ? published : undefined;
  }

  /** Reads a key in any of the forms in which bytes get into JSON. What is none of them is no key. */
  toArrayBuffer(value: unknown): Bytes | undefined {
    if (typeof value === 'string') return decoded(value);
    if (value instanceof ArrayBuffer) return new Uint8Array(value.slice(0));
    if (ArrayBuffer.isView(value)) return new Uint8Array(new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined;
    if ('data' in value) return Array.isArray(value.data) ? Uint8Array.from(value.data) : this.toArrayBuffer(value.data);
    const bytes = Object.values(value).filter((byte) => typeof byte === 'number');
    return bytes.length > 0 ? Uint8Array.from(bytes) : undefined;
  }

  isValidIdentityKey = (key: Bytes | undefined): key is Bytes => key?.length === 33;

  /** @public */
  base64ToArrayBuffer = fromBase64;
}

function decoded(text: string): Bytes | undefined {
  try {
    return fromBase64(text);
  } catch {
    return undefined;
  }
}
