import { and, eq } from 'drizzle-orm';
import type { Database } from '@/data/power-sync-manager';
import { signalDeviceKeys as deviceKeys } from '@/data/schema/keys';
import { fromBase64 } from '@/platform/base64';
import type { Bytes } from '@/platform/crypto.types';
import { log } from '@/platform/log';
import { SignalIdentityKeyStore } from './identity-key-store';
import { fetchPreKeyBundle } from './key-server';
import { protocolPrimitives } from './protocol';
import { fingerprint } from './signal/fingerprint';

/** Both sides must hash equally often, or their numbers differ. */
const ROUNDS = 5200;

/** The number that two people compare to know that nobody stands between their devices. */
export class SafetyNumberService {
  private readonly identity: SignalIdentityKeyStore;

  constructor(
    private readonly db: Database,
    private readonly localUserId: string,
  ) {
    this.identity = new SignalIdentityKeyStore(db);
  }

  /** Nothing while the other device's identity is unknown. */
  async getSafetyNumber(userId: string, deviceId: string): Promise<string | undefined> {
    const { pubKey } = await this.identity.getIdentityKeyPair();
    const remoteKey = await this.getRemoteIdentityKey(userId, deviceId);
    if (!remoteKey) return undefined;
    return fingerprint(protocolPrimitives, ROUNDS, { id: this.localUserId, key: pubKey }, { id: userId, key: remoteKey });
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

  base64ToArrayBuffer = fromBase64;
}

function decoded(text: string): Bytes | undefined {
  try {
    return fromBase64(text);
  } catch {
    return undefined;
  }
}
