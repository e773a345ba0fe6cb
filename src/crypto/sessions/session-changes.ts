import type { Database, Queries } from '@/data/database';
import { nextTask } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { runWithConcurrency } from '@/platform/basics/run-with-concurrency';
import { workQueue } from '@/platform/basics/work-queue';
import { fromBase64 } from '@/platform/crypto/base64';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { SIGNAL_MESSAGE_TYPE } from '../constants';
import { E2EError } from '../e2e-error';
import { fetchPreKeyBundle, type PreKeyBundle } from '../keys/key-server';
import { SignalPreKeyStore } from '../keys/prekey-store';
import { protocolPrimitives as p } from '../protocol';
import { ProtocolError, type Reason } from '../signal/protocol-error';
import { isUnused, openSession, type PendingPreKey, readRecord } from '../signal/record';
import { SessionBuilder } from '../signal/session-builder';
import { type EncryptOptions, type Message, SessionCipher } from '../signal/session-cipher';
import type { ProtocolAddress } from '../signal/store';
import { type Device, protocolAddress } from './device-address';
import { type Keep, keepWithin } from './open-together';
import { type PairwiseStore, SessionBatch } from './session-batch';
import { inTurn } from './session-turns';
import { Withheld } from './withheld';

export type Pairwise = { store: PairwiseStore; address: ProtocolAddress; cipher: SessionCipher; rebuilt?: Rebuilt };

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

function rebuiltSessions(db: Database): Map<string, Rebuilt> {
  const known = rebuilt.get(db) ?? new Map();
  rebuilt.set(db, known);
  return known;
}

/** Of those who ask for a new session at the same moment, the first one makes it. */
const rebuilding = workQueue();

/** A new session for a device that can't read the former one. */
export const rebuildSession = (db: Database, device: Device) =>
  rebuilding(protocolAddress(device).toString(), async () => {
    const bundle = await requireBundle(device);
    await changeSessions(db, [device], (pairwise) => restartSession(db, pairwise(device), device, bundle));
  });

async function restartSession(db: Database, pairwise: Pairwise, device: Device, bundle: PreKeyBundle) {
  const pendingPreKey = await startSession(pairwise, device, bundle);
  rebuiltSessions(db).set(pairwise.address.toString(), { pendingPreKey, written: new Set() });
}

type SendOptions = EncryptOptions & {
  /** whose id tells when it was written; what has none is written now */
  messageId?: string;
  /** names what is no message, so that it is known when it is asked for again */
  name?: string;
  /** a retry, for a device that couldn't read it the first time */
  isAgain?: boolean;
  /** when it was sent, in milliseconds, if one of the writer's own devices gets it again */
  leftAt?: number;
  /** Whoever writes waits for no device of their own: one that they haven't agreed to gets nothing, and the others get theirs. */
  writerId?: string;
};

/** Only the first message carries the session's set-up: for senders who retry it until it has arrived. */
const ONCE: SendOptions = { clearPendingPreKey: true };
const asError = (failure: unknown) => (failure instanceof Error ? failure : new Error(String(failure)));

/** The one way out. */
async function encrypt({ store, cipher, rebuilt }: Pairwise, plaintext: Uint8Array, options: SendOptions): Promise<Message> {
  const { messageId = newId(), name = messageId, isAgain, leftAt, ...session } = options;
  await store.requireAgreement();
  if (isAgain) await store.requireUnread(messageId, leftAt);
  const message = await cipher.encrypt(plaintext, session);
  rebuilt?.written.add(name);
  if (!isAgain) await store.noteWritten(messageId);
  return message;
}

/** The session and its first message are made in one turn, so that no other message takes that place. */
export const encryptOnNewSession = (db: Database, device: Device, plaintext: Uint8Array, options = ONCE): Promise<Message> =>
  rebuilding(protocolAddress(device).toString(), () => encryptOnNext(db, device, plaintext, options));

async function encryptOnNext(db: Database, device: Device, plaintext: Uint8Array, options: SendOptions): Promise<Message> {
  const again = await encryptOnRebuiltSession(db, device, plaintext, options).catch((failure) => {
    if (failure instanceof Withheld) throw failure;
  });
  if (again?.type === SIGNAL_MESSAGE_TYPE.PreKeyWhisperMessage) return again;
  const bundle = await requireBundle(device);
  const message = await changeSessions(db, [device], async (pairwise) => {
    await restartSession(db, pairwise(device), device, bundle);
    // A withheld message throws only after the transaction, so that the device's new identity is stored all the same.
    return encrypt(pairwise(device), plaintext, options).catch((failure) => {
      if (failure instanceof Withheld) return failure;
      throw failure;
    });
  });
  if (message instanceof Withheld) throw message;
  return message;
}

async function encryptOnRebuiltSession(db: Database, device: Device, plaintext: Uint8Array, options: SendOptions) {
  const last = rebuiltSessions(db).get(protocolAddress(device).toString());
  if (!last || last.written.has(options.name ?? options.messageId ?? '')) return undefined;
  const { pendingPreKey } = last;
  return changeSessions(db, [device], (pairwise) => encrypt(pairwise(device), plaintext, { ...options, pendingPreKey }));
}

/** So many devices are asked for keys together, and after as many texts the interface gets its turn. */
const AT_ONCE = 25;

type PairwiseOf = (device: Device) => Pairwise;
const isHoldingBack = (result: unknown, { writerId }: SendOptions) => result instanceof Withheld && result.userId !== writerId;

/** While one of them must get nothing, nobody does: a text that waits is tried again and again, and must use up no key by that. */
async function encryptForEach(pairwise: PairwiseOf, devices: Device[], plaintext: Uint8Array, options: SendOptions) {
  for (const device of devices) if (device.userId !== options.writerId) await pairwise(device).store.requireAgreement();
  const messages: (Message | Error)[] = [];
  const sending = { messageId: newId(), ...options };
  for (const [at, device] of devices.entries()) {
    if (at > 0 && at % AT_ONCE === 0) await nextTask();
    messages.push(await encrypt(pairwise(device), plaintext, sending).catch(asError));
  }
  return messages;
}

/**
 * Encrypts one text for many devices. Whoever has no usable session, or meanwhile another identity than the session's,
 * gets a new session and one more try.
 */
export async function encryptForDevices(db: Database, devices: Device[], plaintext: Uint8Array, options = ONCE) {
  const results = await changeSessions(db, devices, (pairwise) => encryptForEach(pairwise, devices, plaintext, options));
  return tryOnNewSessions(db, devices, results, plaintext, options);
}

export type Text = { plaintext: Uint8Array; options: SendOptions };

/**
 * The same for several texts, in their order, in one transaction with the look whether there is a session with each device. Nothing is
 * encrypted if there isn't.
 */
export async function encryptIfAllKnown(db: Database, devices: Device[], texts: Text[]) {
  const results = await changeSessions(db, devices, async (pairwise) => {
    for (const { store, address } of devices.map(pairwise)) if (!(await store.loadSession(address.toString()))) return undefined;
    const encrypted: (Message | Error)[][] = [];
    for (const { plaintext, options } of texts) encrypted.push(await encryptForEach(pairwise, devices, plaintext, options));
    return encrypted;
  });
  if (!results) return undefined;
  const messages: (Message | Error)[][] = [];
  for (const [at, { plaintext, options }] of texts.entries())
    messages.push(await tryOnNewSessions(db, devices, results[at] as (Message | Error)[], plaintext, options));
  return messages;
}

async function tryOnNewSessions(
  db: Database,
  devices: Device[],
  results: (Message | Error)[],
  plaintext: Uint8Array,
  options: SendOptions,
): Promise<(Message | Error)[]> {
  const messages = [...results];
  const outdated = [...results.keys()].filter((at) => isProtocolFailure(results[at], 'no-session', 'untrusted-identity'));
  await runWithConcurrency(outdated, AT_ONCE, async (at) => {
    messages[at] = await encryptOnNewSession(db, devices[at] as Device, plaintext, options).catch(asError);
  });
  const withheld = messages.find((message) => isHoldingBack(message, options));
  if (withheld) throw withheld;
  return messages;
}

/**
 * Opens a first message that shows another identity than the known one, if the key directory shows the same. The server itself is asked:
 * the local copy of the directory may lag behind, and bring a former identity back. The new one takes the former one's place only along
 * with a message that has proved genuine.
 */
export async function decryptFromNewIdentity(db: Database, device: Device, body: string, keep?: Keep): Promise<Bytes> {
  const { identityKey } = await requireBundle(device);
  return changeSessions(db, [device], async (pairwise, tx) => {
    const { store, address, cipher } = pairwise(device);
    await store.saveIdentity(address.toString(), fromBase64(identityKey));
    return keepWithin(tx, await cipher.decryptPreKeyWhisperMessage(body), keep);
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
export async function decryptOrStartAfresh(db: Database, device: Device, body: string, keep?: Keep): Promise<Bytes | undefined> {
  if (await changeSessions(db, [device], (pairwise) => isStartingAfresh(pairwise(device)))) return undefined;
  const bundle = await requireBundle(device);
  return changeSessions(db, [device], async (pairwise, tx) => {
    try {
      return await keepWithin(tx, await pairwise(device).cipher.decryptWhisperMessage(body), keep);
    } catch (failure) {
      if (!isProtocolFailure(failure, 'no-session')) throw failure;
      if (!(await isStartingAfresh(pairwise(device)))) await startSession(pairwise(device), device, bundle);
      return undefined;
    }
  });
}
