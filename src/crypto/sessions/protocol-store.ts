/*
 * Puts the separate key and session stores behind the one interface that the pairwise protocol
 * calls, for a single remote device. Every identifier that comes in goes through the same parser
 * with the bound device id before a store sees it. A one-time or signed prekey that doesn't exist
 * comes back as undefined, while other failures reach the caller. SessionBatch spreads this store
 * and replaces several of its methods with batched ones.
 */
import type { Queries } from '@/data/database';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { getE2EErrorCode } from '../e2e-error';
import { SignalIdentityKeyStore } from '../keys/identity-key-store';
import { SignalPreKeyStore, SignalSignedPreKeyStore } from '../keys/prekey-store';
import type { KeyPair } from '../signal/primitives';
import type { Direction, ProtocolStore } from '../signal/store';
import { parseSignalAddress } from './device-address';
import { SignalSessionStore } from './session-store';

/** Only a missing key is gone. A key store that can't be read now may well have it. */
const absentWhenMissing = async (key: Promise<KeyPair>) => {
  try {
    return await key;
  } catch (failure) {
    if (getE2EErrorCode(failure) === 'PREKEY_NOT_FOUND') return undefined;
    throw failure;
  }
};

/** The storage of the pairwise protocol over the key stores, for one remote device by its normalised id. */
export function createProtocolStore(db: Queries, boundDeviceId: string) {
  // All four work on the same handle, so when a transaction is passed in, keys, identities and
  // sessions change together or not at all.
  const identity = new SignalIdentityKeyStore(db);
  const preKeys = new SignalPreKeyStore(db);
  const signedPreKeys = new SignalSignedPreKeyStore(db);
  const sessions = new SignalSessionStore(db);
  // The bound id wins over a device in the identifier: "user.7" bound to "42" is user "user",
  // device "42".
  const parse = (identifier: string) => parseSignalAddress(identifier, boundDeviceId);
  // Checked with satisfies rather than annotated, so callers keep the exact type, including
  // methods that ProtocolStore itself may not name.
  return {
    getIdentityKey: () => identity.getIdentityKey(),
    getIdentityKeyPair: () => identity.getIdentityKeyPair(),
    getLocalRegistrationId: () => identity.getLocalRegistrationId(),
    isTrustedIdentity(identifier: string, key: Bytes, direction?: Direction) {
      const { userId, deviceId } = parse(identifier);
      return identity.isTrustedIdentity(userId, deviceId, key, direction);
    },
    saveIdentity(identifier: string, key: Bytes) {
      const { userId, deviceId } = parse(identifier);
      return identity.saveIdentity(userId, deviceId, key);
    },
    mayStillWrite(identifier: string, key: Bytes) {
      const { userId, deviceId } = parse(identifier);
      return identity.mayStillWrite(userId, deviceId, key);
    },
    loadPreKey: (keyId: number) => absentWhenMissing(preKeys.loadPreKey(keyId)),
    removePreKey: (keyId: number) => preKeys.removePreKey(keyId),
    storePreKey: (keyId: number, pair: KeyPair) => preKeys.storePreKey(keyId, pair),
    loadSignedPreKey: (keyId: number) => absentWhenMissing(signedPreKeys.loadSignedPreKey(keyId)),
    // The protocol hands over only the pair, so an empty array fills the third argument.
    storeSignedPreKey: (keyId: number, pair: KeyPair) => signedPreKeys.storeSignedPreKey(keyId, pair, new Uint8Array(0)),
    loadSession: (identifier: string) => sessions.loadSession(parse(identifier)),
    storeSession: (identifier: string, record: string) => sessions.storeSession(parse(identifier), record),
  } satisfies ProtocolStore & Record<string, unknown>;
}
