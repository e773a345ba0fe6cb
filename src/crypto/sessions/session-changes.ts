import type { Database, Queries } from '@/data/database';
import { log } from '@/platform/basics/log';
import { workQueue } from '@/platform/basics/work-queue';
import { fromBase64 } from '@/platform/crypto/base64';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { E2EError } from '../e2e-error';
import { fetchPreKeyBundle, type PreKeyBundle } from '../keys/key-server';
import { SignalPreKeyStore } from '../keys/prekey-store';
import { protocolPrimitives as p } from '../protocol';
import { ProtocolError, type Reason } from '../signal/protocol-error';
import type { PendingPreKey } from '../signal/record';
import { SessionBuilder } from '../signal/session-builder';
import { SessionCipher } from '../signal/session-cipher';
import type { ProtocolAddress } from '../signal/store';
import { type Device, protocolAddress } from './device-address';
import type { Opened } from './open-together';
import { type PairwiseStore, SessionBatch } from './session-batch';
import { inTurn } from './session-turns';

export type Pairwise = { store: PairwiseStore; address: ProtocolAddress; cipher: SessionCipher; rebuilt?: Rebuilt };

/** Opens a message, and says whose it really is. */
export async function openBy({ cipher, store }: Pairwise, open: (cipher: SessionCipher) => Promise<Bytes>): Promise<Opened> {
  const plaintext = await open(cipher);
  return { plaintext, identity: store.writer() };
}

export const isProtocolFailure = (failure: unknown, ...reasons: Reason[]) =>
  failure instanceof ProtocolError && reasons.includes(failure.reason);

/**
 * All that happens to sessions goes through here: in its devices' turn, and in one transaction, so that a failure leaves nothing behind.
 * The task must not use the database but through what it is given.
 */
export function changeSessions<Result>(
  db: Database,
  devices: Device[],
  task: (pairwise: (device: Device) => Pairwise, tx: Queries) => Promise<Result>,
): Promise<Result> {
  const addresses = devices.map((device) => protocolAddress(device).toString());
  return inTurn(addresses, async () => {
    let usedPreKeys: number[] = [];
    const result = await db.transaction(async (tx) => {
      const batch = new SessionBatch(tx, devices);
      const pairwise = (device: Device): Pairwise => {
        const [store, address] = [batch.storeFor(device), protocolAddress(device)];
        return { store, address, cipher: new SessionCipher(p, store, address), rebuilt: rebuiltSessions(db).get(address.toString()) };
      };
      const done = await task(pairwise, tx);
      await batch.write();
      usedPreKeys = batch.usedPreKeys;
      return done;
    });
    // The key store takes no part in the transaction. A used key goes once the session that it opened is safe.
    for (const keyId of usedPreKeys) {
      await new SignalPreKeyStore(db)
        .removePreKey(keyId)
        .catch((failure) => log.warn(`[SessionBuilder] Used prekey ${keyId} stays:`, failure));
    }
    return result;
  });
}

export async function requireBundle({ userId, deviceId }: Device): Promise<PreKeyBundle> {
  const bundle = await fetchPreKeyBundle(userId, deviceId);
  if (!bundle) throw new E2EError(`No pre-key bundle available for ${userId}:${deviceId}`, 'SESSION_BUILD_FAILED');
  return bundle;
}

/** The new session is the open one; a former one stays closed beside it, for the messages on their way. */
export async function startSession({ store, address }: Pairwise, { userId, deviceId }: Device, published: PreKeyBundle) {
  const { registrationId, signedPrekey, oneTimePrekey } = published;
  const identityKey = fromBase64(published.identityKey);
  const bundle = {
    registrationId,
    identityKey,
    signedPreKey: { keyId: signedPrekey.id, publicKey: fromBase64(signedPrekey.publicKey), signature: fromBase64(signedPrekey.signature) },
    ...(oneTimePrekey && { preKey: { keyId: oneTimePrekey.id, publicKey: fromBase64(oneTimePrekey.publicKey) } }),
  };
  const builder = new SessionBuilder(p, store, address);
  try {
    return await builder.processPreKey(bundle);
  } catch (failure) {
    if (!isProtocolFailure(failure, 'untrusted-identity')) throw failure;
    log.warn(`[SessionBuilder] Identity changed for ${userId}:${deviceId}. Rebuilding session with refreshed identity.`);
    // Should the rest of the bundle prove worthless, the transaction takes this back.
    await store.saveIdentity(address.toString(), identityKey);
    return builder.processPreKey(bundle);
  }
}

/**
 * Who comes back with a new installation asks for everything again that was on its way. All of it goes out on one new session, or each
 * answer would make the next messages unreadable. Whoever asks for something that went out on it can't read that session either.
 */
type Rebuilt = { pendingPreKey?: PendingPreKey; written: Set<string> };
const rebuilt = new WeakMap<Database, Map<string, Rebuilt>>();

export function rebuiltSessions(db: Database): Map<string, Rebuilt> {
  const known = rebuilt.get(db) ?? new Map();
  rebuilt.set(db, known);
  return known;
}

/** Of those who ask for a new session at the same moment, the first one makes it. */
export const rebuilding = workQueue();

/** A new session for a device that can't read the former one. */
export const rebuildSession = (db: Database, device: Device) =>
  rebuilding(protocolAddress(device).toString(), async () => {
    const bundle = await requireBundle(device);
    await changeSessions(db, [device], (pairwise) => restartSession(db, pairwise(device), device, bundle));
  });

export async function restartSession(db: Database, pairwise: Pairwise, device: Device, bundle: PreKeyBundle) {
  const pendingPreKey = await startSession(pairwise, device, bundle);
  rebuiltSessions(db).set(pairwise.address.toString(), { pendingPreKey, written: new Set() });
}
