import type { Database } from '@/data/database';
import { fromBase64 } from '@/platform/crypto/base64';
import { isUnused, openSession, readRecord } from '../signal/record';
import type { Device } from './device-address';
import { type Keep, keepWithin, type Opened } from './open-together';
import { changeSessions, isProtocolFailure, openBy, type Pairwise, requireBundle, startSession } from './session-changes';

/**
 * Opens a first message that shows another identity than the known one, if the key directory shows the same. The server itself is asked:
 * the local copy of the directory may lag behind, and bring a former identity back. The new one takes the former one's place only along
 * with a message that has proved genuine.
 */
export async function decryptFromNewIdentity(db: Database, device: Device, body: string, keep?: Keep): Promise<Opened> {
  const { identityKey } = await requireBundle(device);
  return changeSessions(db, [device], async (pairwise, tx) => {
    const session = pairwise(device);
    await session.store.saveIdentity(session.address.toString(), fromBase64(identityKey));
    return keepWithin(tx, await openBy(session, (cipher) => cipher.decryptPreKeyWhisperMessage(body)), keep);
  });
}

/** Whether our next message will set up a new session anyway. */
async function isStartingAfresh({ store, address }: Pairwise): Promise<boolean> {
  const session = openSession(readRecord(await store.loadSession(address.toString())));
  return session !== undefined && isUnused(session);
}

/**
 * For a message that opens on no session while the other side has never written on one of ours: perhaps it knows none.
 * A first message that has come meanwhile may open it after all. Otherwise our next message will set up a new session: one is enough,
 * however many messages can't be read.
 */
export async function decryptOrStartAfresh(db: Database, device: Device, body: string, keep?: Keep): Promise<Opened | undefined> {
  if (await changeSessions(db, [device], (pairwise) => isStartingAfresh(pairwise(device)))) return undefined;
  const bundle = await requireBundle(device);
  return changeSessions(db, [device], async (pairwise, tx) => {
    try {
      return await keepWithin(tx, await openBy(pairwise(device), (cipher) => cipher.decryptWhisperMessage(body)), keep);
    } catch (failure) {
      if (!isProtocolFailure(failure, 'no-session')) throw failure;
      if (!(await isStartingAfresh(pairwise(device)))) await startSession(pairwise(device), device, bundle);
      return undefined;
    }
  });
}
