/*
 * Prepares a device for benchmarks: opens a database, stores a fresh identity, and starts the
 * sessions one after another within a single `changeSessions` call. They all start from the same
 * published keys of one other party, under different addresses. The database is still open on
 * return, so the caller has to call `close`.
 */
import { SignalIdentityKeyStore } from '@/crypto/keys/identity-key-store';
import { protocolPrimitives } from '@/crypto/protocol';
import { changeSessions, startSession } from '@/crypto/sessions/session-changes';
import { generateKeyPair } from '@/crypto/signal/keys';
import { toBase64 } from '@/platform/crypto/base64';
import { openDatabase } from '../test/open-database';
import { protocolParty } from '../test/protocol-party';

/** A device with its real database, and sessions with as many others as are asked for. */
export async function deviceWithSessions(count: number) {
  const { db, powerSync, close } = await openDatabase();
  await new SignalIdentityKeyStore(db).saveLocalIdentity(generateKeyPair(protocolPrimitives), 1);
  const { identityKey, signedPreKey } = protocolParty(protocolPrimitives).publish();
  const published = {
    registrationId: 1,
    identityKey: toBase64(identityKey),
    signedPrekey: { id: 1, publicKey: toBase64(signedPreKey.publicKey), signature: toBase64(signedPreKey.signature) },
  };
  // Two devices for each user: 0 and 1 belong to `user 0`, 2 and 3 to `user 1`.
  const devices = Array.from({ length: count }, (_, at) => ({ userId: `user ${at >> 1}`, deviceId: `device ${at}` }));
  await changeSessions(db, devices, async (pairwise) => {
    for (const device of devices) await startSession(pairwise(device), device, published);
  });
  return { db, powerSync, devices, close };
}
