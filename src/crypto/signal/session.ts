import { concat, equal, wipe } from './bytes';
import { messageKeys, stepChain } from './chain';
import { hkdf } from './hkdf';
import { agree, generateKeyPair } from './keys';
import type { Bytes, KeyPair, Primitives } from './primitives';
import { ProtocolError } from './protocol-error';
import { type Chain, OURS, RECEIVING, SENDING, type Session, type SessionRecord, THEIRS } from './record';
import { MAC_LENGTH, type readWhisper, writeWhisper } from './wire';
import { receiversRootKey, startersRootKey } from './x3dh';

/** How far ahead of the last one a message may be. Each step costs work before the message has proved anything. */
const MAX_AHEAD = 2000;
/** Closed chains that may wait for skipped messages. */
const MAX_WAITING = 10;

const RATCHET = new TextEncoder().encode('WhisperRatchet');

/** rootKey' ‖ chainKey = HKDF(salt = rootKey, DH(ours, theirs), "WhisperRatchet"). Wipes both secrets that it is given. */
function stepRoot(p: Primitives, rootKey: Uint8Array, ours: Uint8Array, theirs: Uint8Array) {
  const agreement = agree(p, ours, theirs);
  const keys = hkdf(p, rootKey, agreement, RATCHET, 64);
  wipe(agreement, rootKey, ours);
  return { rootKey: keys.subarray(0, 32), chainKey: keys.subarray(32) };
}

/** Wipes the chain key that it is given. */
function newChain(p: Primitives, chainType: Chain['chainType'], chainKey: Uint8Array): Chain {
  const key = p.toBase64(chainKey);
  wipe(chainKey);
  return { chainType, chainKey: { key, counter: -1 }, messageKeys: {} };
}

/** Turns the ratchet with a fresh key of ours, which opens the next sending chain. */
function openSendingChain(p: Primitives, session: Session, rootKey: Uint8Array, theirs: Uint8Array) {
  const pair = generateKeyPair(p);
  const ours = { pubKey: p.toBase64(pair.pubKey), privKey: p.toBase64(pair.privKey) };
  const next = stepRoot(p, rootKey, pair.privKey, theirs);
  session.chains[ours.pubKey] = newChain(p, SENDING, next.chainKey);
  session.currentRatchet.rootKey = p.toBase64(next.rootKey);
  session.currentRatchet.ephemeralKeyPair = ours;
  session.currentRatchet.lastRemoteEphemeralKey = p.toBase64(theirs);
  wipe(next.rootKey);
}

export type Bundle = {
  registrationId: number;
  identityKey: Uint8Array;
  signedPreKey: { keyId: number; publicKey: Uint8Array; signature: Uint8Array };
  preKey?: { keyId: number; publicKey: Uint8Array };
};

/** A session that we start. Its first ratchet step is against their signed prekey. */
export function startSession(p: Primitives, identity: KeyPair, bundle: Bundle): Session {
  const { signedPreKey, preKey } = bundle;
  const baseKey = generateKeyPair(p);
  const theirs = { identity: bundle.identityKey, signedPreKey: signedPreKey.publicKey, preKey: preKey?.publicKey };
  const rootKey = startersRootKey(p, identity, baseKey, theirs);
  const base = p.toBase64(baseKey.pubKey);
  const session: Session = {
    indexInfo: { closed: -1, remoteIdentityKey: p.toBase64(bundle.identityKey), baseKey: base, baseKeyType: OURS },
    registrationId: bundle.registrationId,
    currentRatchet: { rootKey: '', ephemeralKeyPair: { pubKey: '', privKey: '' }, lastRemoteEphemeralKey: '', previousCounter: 0 },
    pendingPreKey: { baseKey: base, ...(preKey && { preKeyId: preKey.keyId }), signedKeyId: signedPreKey.keyId },
    oldRatchetList: [],
    chains: {},
  };
  openSendingChain(p, session, rootKey, signedPreKey.publicKey);
  wipe(baseKey.privKey, identity.privKey);
  return session;
}

type OwnKeys = Parameters<typeof receiversRootKey>[1];

/** A session that they started. Our signed prekey is its first ratchet key; their first message turns the ratchet. */
export function acceptSession(p: Primitives, ours: OwnKeys, identity: Uint8Array, baseKey: Uint8Array, registrationId: number): Session {
  const rootKey = receiversRootKey(p, ours, identity, baseKey);
  const base = p.toBase64(baseKey);
  const { pubKey, privKey } = ours.signedPreKey;
  const session: Session = {
    indexInfo: { closed: -1, remoteIdentityKey: p.toBase64(identity), baseKey: base, baseKeyType: THEIRS },
    registrationId,
    currentRatchet: {
      rootKey: p.toBase64(rootKey),
      ephemeralKeyPair: { pubKey: p.toBase64(pubKey), privKey: p.toBase64(privKey) },
      lastRemoteEphemeralKey: base,
      previousCounter: 0,
    },
    oldRatchetList: [],
    chains: {},
  };
  for (const used of [ours.identity, ours.signedPreKey, ours.preKey]) if (used) wipe(used.privKey);
  wipe(rootKey);
  return session;
}

/** Any key would do: two base keys that lead to the same secret with one, do so with all. */
const YARDSTICK = new Uint8Array(32);

/**
 * The session that they started with this base key, whatever its bytes are. An agreement sees neither the sign of x nor a part of small
 * order, so sixteen keys lead to the same secrets.
 */
export function findByAgreement(p: Primitives, { sessions }: SessionRecord, baseKey: Uint8Array): Session | undefined {
  const agreement = agree(p, YARDSTICK, baseKey);
  return Object.values(sessions).find(
    ({ indexInfo }) => indexInfo.baseKeyType === THEIRS && equal(agree(p, YARDSTICK, p.fromBase64(indexInfo.baseKey)), agreement),
  );
}

/** HMAC(macKey, sender's identity ‖ receiver's identity ‖ message)[0..8] */
const authenticate = (p: Primitives, macKey: Uint8Array, sender: Uint8Array, receiver: Uint8Array, message: Uint8Array) =>
  p
    .hmacSha256(macKey)(concat(sender, receiver, message))
    .subarray(0, MAC_LENGTH);

/** Encrypts the next message of the session, which moves on. */
export function seal(p: Primitives, session: Session, ourIdentity: Uint8Array, plaintext: Uint8Array): Bytes {
  const { ephemeralKeyPair, previousCounter } = session.currentRatchet;
  const chainKey = session.chains[ephemeralKeyPair.pubKey]?.chainKey;
  if (!chainKey?.key) throw new ProtocolError('no-session', 'No chain to write on');

  const { seed, next } = stepChain(p, p.fromBase64(chainKey.key));
  chainKey.key = p.toBase64(next);
  chainKey.counter += 1;

  const keys = messageKeys(p, seed);
  const ciphertext = p.aesCbc.encrypt(keys.cipherKey, keys.iv, plaintext);
  const message = writeWhisper({
    ratchetKey: p.fromBase64(ephemeralKeyPair.pubKey),
    counter: chainKey.counter,
    previousCounter,
    ciphertext,
  });
  const mac = authenticate(p, keys.macKey, ourIdentity, p.fromBase64(session.indexInfo.remoteIdentityKey), message);
  keys.wipe();
  wipe(next);
  return concat(message, mac);
}

/** Moves the chain on to a message further ahead and keeps the seeds of all up to it. */
function skipTo(p: Primitives, chain: Chain, counter: number) {
  let key = p.fromBase64(chain.chainKey.key ?? '');
  while (chain.chainKey.counter < counter) {
    const { seed, next } = stepChain(p, key);
    chain.chainKey.counter += 1;
    chain.messageKeys[chain.chainKey.counter] = p.toBase64(seed);
    wipe(seed);
    key = next;
  }
  chain.chainKey.key = p.toBase64(key);
  wipe(key);
  // Limits the keys kept for skipped messages: a sender who skips again and again could make the record grow for ever.
  for (const oldest of Object.keys(chain.messageKeys).slice(0, -MAX_AHEAD)) delete chain.messageKeys[oldest];
}

function takeSeed(p: Primitives, chain: Chain, counter: number): Bytes {
  const ahead = counter - chain.chainKey.counter;
  if (ahead > MAX_AHEAD) throw new ProtocolError('too-far-ahead', `${ahead} messages ahead`);
  if (ahead > 0 && chain.chainKey.key) skipTo(p, chain, counter);
  const seed = chain.messageKeys[counter];
  if (!seed) throw new ProtocolError('repeated', 'The key of this message is used up');
  delete chain.messageKeys[counter];
  return p.fromBase64(seed);
}

/** The chain that such a message would be on, if this session could have made it. */
export const receivingChain = (session: Session, ratchetKey: string) => {
  const chain = session.chains[ratchetKey];
  return chain?.chainType === RECEIVING ? chain : undefined;
};

/** They can only turn the ratchet once they have read a message of ours: until then no new ratchet key fits. */
export const expectsNewChain = ({ chains, currentRatchet: { ephemeralKeyPair } }: Session) =>
  (chains[ephemeralKeyPair.pubKey]?.chainKey.counter ?? -1) >= 0;

export type Received = ReturnType<typeof readWhisper>;

/** Nothing is decrypted before the authentication code has proved right. */
function unseal(p: Primitives, seed: Bytes, sender: Uint8Array, receiver: Uint8Array, { ciphertext, signed, mac }: Received): Bytes {
  const keys = messageKeys(p, seed);
  try {
    if (!equal(authenticate(p, keys.macKey, sender, receiver, signed), mac)) throw new ProtocolError('forged', 'Wrong authentication code');
    return p.aesCbc.decrypt(keys.cipherKey, keys.iv, ciphertext);
  } finally {
    keys.wipe();
  }
}

/**
 * Decrypts a message of the session, which moves on. A session whose chain is known may be half changed when this throws:
 * then the whole record is to be dropped. With a new ratchet key nothing changes before the message has proved genuine.
 */
export function open(p: Primitives, session: Session, ourIdentity: Uint8Array, message: Received): Bytes {
  const { ratchetKey, counter } = message;
  const { rootKey, ephemeralKeyPair } = session.currentRatchet;
  const name = p.toBase64(ratchetKey);
  const known = receivingChain(session, name);
  const turn = known ? undefined : stepRoot(p, p.fromBase64(rootKey), p.fromBase64(ephemeralKeyPair.privKey), ratchetKey);
  const chain = known ?? newChain(p, RECEIVING, turn?.chainKey as Bytes);

  const plaintext = unseal(p, takeSeed(p, chain, counter), p.fromBase64(session.indexInfo.remoteIdentityKey), ourIdentity, message);

  session.chains[name] = chain;
  delete session.pendingPreKey;
  if (turn) turnRatchet(p, session, turn.rootKey, message);
  dropReadChains(session);
  return plaintext;
}

/** Their new ratchet key ends both current chains and opens our next one. */
function turnRatchet(p: Primitives, session: Session, rootKey: Uint8Array, { ratchetKey, previousCounter }: Received) {
  const { currentRatchet, chains, oldRatchetList } = session;
  const theirs = receivingChain(session, currentRatchet.lastRemoteEphemeralKey);
  if (theirs) {
    if (previousCounter - theirs.chainKey.counter <= MAX_AHEAD) skipTo(p, theirs, previousCounter);
    delete theirs.chainKey.key;
    oldRatchetList.push({ ephemeralKey: currentRatchet.lastRemoteEphemeralKey, added: p.now() });
  }
  const ours = chains[currentRatchet.ephemeralKeyPair.pubKey];
  if (ours) currentRatchet.previousCounter = Math.max(ours.chainKey.counter, 0);
  delete chains[currentRatchet.ephemeralKeyPair.pubKey];
  openSendingChain(p, session, rootKey, ratchetKey);
}

/** A closed chain stays while a skipped message may come for it, and only the latest ones do. */
function dropReadChains(session: Session) {
  const isWaiting = ({ ephemeralKey }: { ephemeralKey: string }) => Object.keys(session.chains[ephemeralKey]?.messageKeys ?? {}).length > 0;
  const kept = session.oldRatchetList.filter(isWaiting).slice(-MAX_WAITING);
  for (const old of session.oldRatchetList) if (!kept.includes(old)) delete session.chains[old.ephemeralKey];
  session.oldRatchetList = kept;
}
