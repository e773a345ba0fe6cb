import type { SignalSenderKeyStore } from '@/crypto/groups/sender-key-store';
import type { StoredIdentity } from '@/crypto/keys/identity-key-store';
import type { KeySet } from '@/crypto/keys/key-set';
import type { PrivateKeys } from '@/crypto/keys/private-key-map';
import type { StoredSession } from '@/crypto/sessions/session-store';
import { clock } from '@/platform/basics/clock';
import { isRecord } from '@/platform/basics/is-record';
import { fromBase64 } from '@/platform/crypto/base64';

/**
 * Judges whether a key backup is complete enough to take over a device, and turns one into the
 * shape in which the device keeps its keys. isWholeExport walks from the identity pair to both
 * prekey lists through small predicates that answer false on malformed input. toKeySet checks
 * nothing itself, so its argument should have passed isWholeExport first. It splits each prekey
 * into a public record and a private half filed under the same id.
 */
type ExportedPreKey = { prekeyId: number; publicKey: string; privateKey: string };
type ExportedSignedPreKey = ExportedPreKey & { signature: string; createdAt: string };

/** What a key backup holds, fields in this order. Keys and signatures are base64. */
export type KeyExport = {
  version: 1;
  /** milliseconds */
  exportedAt: number;
  registrationId: number;
  identityKeyPair: StoredIdentity;
  signedPreKeys: ExportedSignedPreKey[];
  preKeys: ExportedPreKey[];
  sessions: StoredSession[];
  senderKeys: Awaited<ReturnType<SignalSenderKeyStore['getAllSenderKeys']>>;
};

/**
 * Zero passes; fractions, negative numbers, NaN and numeric strings don't.
 */
const isNumber = (value: unknown) => Number.isInteger(value) && (value as number) >= 0;
const isTime = (value: unknown) => typeof value === 'string' && !Number.isNaN(Date.parse(value));

/**
 * The length counts decoded bytes, not characters: 'AAAA' decodes to 3. Text that can't be decoded
 * counts as a wrong length, so callers need no try of their own.
 */
function hasBytes(value: unknown, length: number): boolean {
  try {
    return typeof value === 'string' && fromBase64(value).length === length;
  } catch {
    return false;
  }
}

const isKeyPair = (publicKey: unknown, privateKey: unknown) => hasBytes(publicKey, 33) && hasBytes(privateKey, 32);

function isPreKeyList(list: unknown, isWhole: (key: Record<string, unknown>) => boolean): boolean {
  if (!Array.isArray(list) || list.length === 0) return false;
  // Entries aren't known to be records yet, hence the `?.` for null ones. Two keys with one id
  // would leave a single private half in privateHalves, so a repeated id fails the whole list.
  const ids = new Set(list.map((key) => key?.prekeyId));
  return (
    ids.size === list.length &&
    list.every((key) => isRecord(key) && isNumber(key.prekeyId) && isKeyPair(key.publicKey, key.privateKey) && isWhole(key))
  );
}

/** Whether a device could go on with these keys. They replace its own, so nothing may be found missing afterwards. */
export function isWholeExport(value: unknown): value is KeyExport {
  if (!isRecord(value) || !isRecord(value.identityKeyPair)) return false;
  return (
    isNumber(value.registrationId) &&
    isKeyPair(value.identityKeyPair.pubKey, value.identityKeyPair.privKey) &&
    isPreKeyList(value.preKeys, () => true) &&
    isPreKeyList(value.signedPreKeys, (key) => hasBytes(key.signature, 64) && isTime(key.createdAt))
  );
}

const privateHalves = (keys: ExportedPreKey[]): PrivateKeys => Object.fromEntries(keys.map((key) => [key.prekeyId, key.privateKey]));

/** The exported keys as this device stores them. None of them is published from here yet. */
export function toKeySet({ identityKeyPair, registrationId, preKeys, signedPreKeys }: KeyExport): KeySet {
  // Read once, so all restored prekeys share one creation time. Signed prekeys keep the createdAt
  // from the backup.
  const now = clock.iso();
  return {
    identity: { pubKey: identityKeyPair.pubKey, privKey: identityKeyPair.privKey, registrationId },
    preKeys: preKeys.map(({ prekeyId, publicKey }) => ({ id: `restored-${prekeyId}`, prekeyId, publicKey, createdAt: now })),
    privatePreKeys: privateHalves(preKeys),
    signedPreKeys: signedPreKeys.map(({ prekeyId, publicKey, signature, createdAt }) => ({
      id: `restored-${prekeyId}`,
      prekeyId,
      publicKey,
      signature,
      createdAt,
    })),
    privateSignedPreKeys: privateHalves(signedPreKeys),
  };
}
