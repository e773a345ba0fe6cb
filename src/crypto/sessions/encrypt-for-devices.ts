import type { Database } from '@/data/database';
import { nextTask } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { runWithConcurrency } from '@/platform/basics/run-with-concurrency';
import { SIGNAL_MESSAGE_TYPE } from '../constants';
import type { EncryptOptions, Message } from '../signal/session-cipher';
import { type Device, protocolAddress } from './device-address';
import {
  changeSessions,
  isProtocolFailure,
  type Pairwise,
  rebuilding,
  rebuiltSessions,
  requireBundle,
  restartSession,
} from './session-changes';
import { Withheld } from './withheld';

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
  /** the only identities that it is for, as its writer says who has verified them all */
  readers?: string[];
};

/** Only the first message carries the session's set-up: for senders who retry it until it has arrived. */
const ONCE: SendOptions = { clearPendingPreKey: true };
const asError = (failure: unknown) => (failure instanceof Error ? failure : new Error(String(failure)));

/** The one way out. */
async function encrypt({ store, cipher, rebuilt }: Pairwise, plaintext: Uint8Array, options: SendOptions): Promise<Message> {
  const { messageId = newId(), name = messageId, isAgain, leftAt, readers, writerId, ...session } = options;
  await store.requireAgreement();
  if (readers) await store.requireReader(readers, writerId);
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

/** the same for all, or what each of them gets */
export type Plain = Uint8Array | ((device: Device) => Uint8Array);
const textFor = (device: Device, plain: Plain) => (typeof plain === 'function' ? plain(device) : plain);

type PairwiseOf = (device: Device) => Pairwise;
const isHoldingBack = (result: unknown, { writerId }: SendOptions) => result instanceof Withheld && result.userId !== writerId;

/** While one of them must get nothing, nobody does: a text that waits is tried again and again, and must use up no key by that. */
async function encryptForEach(pairwise: PairwiseOf, devices: Device[], plaintext: Plain, options: SendOptions) {
  for (const device of devices) if (device.userId !== options.writerId) await pairwise(device).store.requireAgreement();
  const messages: (Message | Error)[] = [];
  const sending = { messageId: newId(), ...options };
  for (const [at, device] of devices.entries()) {
    if (at > 0 && at % AT_ONCE === 0) await nextTask();
    messages.push(await encrypt(pairwise(device), textFor(device, plaintext), sending).catch(asError));
  }
  return messages;
}

/**
 * Encrypts one text for many devices. Whoever has no usable session, or meanwhile another identity than the session's,
 * gets a new session and one more try.
 */
export async function encryptForDevices(db: Database, devices: Device[], plaintext: Plain, options = ONCE) {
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
  plaintext: Plain,
  options: SendOptions,
): Promise<(Message | Error)[]> {
  const messages = [...results];
  const outdated = [...results.keys()].filter((at) => isProtocolFailure(results[at], 'no-session', 'untrusted-identity'));
  await runWithConcurrency(outdated, AT_ONCE, async (at) => {
    const device = devices[at] as Device;
    messages[at] = await encryptOnNewSession(db, device, textFor(device, plaintext), options).catch(asError);
  });
  const withheld = messages.find((message) => isHoldingBack(message, options));
  if (withheld) throw withheld;
  return messages;
}
