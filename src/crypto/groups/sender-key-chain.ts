import { fromBase64, toBase64 } from '@/platform/crypto/base64';
import { primitives } from '@/platform/crypto/crypto';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { E2EError } from '../e2e-error';
import type { StoredSenderKey } from './sender-key-record';

/** One key of a sending device. For its own, `iteration` is that of the next message; for others', the first one not passed yet. */
export type SenderKeyState = {
  senderKeyId: number;
  chainKey: Bytes;
  iteration: number;
  /** The keys of messages that were passed over, by iteration, as they are stored: hardly one of them is ever needed. */
  skippedKeys: Map<number, string>;
  publicSigningKey: Bytes;
  privateSigningKey?: Bytes;
  groupEpoch?: number;
  /** others' keys: no message before this one can be read */
  firstIteration?: number;
  /** others' keys: who has handed it over */
  identity?: string;
};

/** so many messages may be missing before one, and so many keys are kept for them */
export const MAX_SKIPPED = 2000;

const MESSAGE_KEY = new TextEncoder().encode('message_key');
const CHAIN_KEY = new TextEncoder().encode('chain_key');

/** One step of the chain; the state stays as it is. */
export function ratchetChainKey({ chainKey, iteration }: Pick<SenderKeyState, 'chainKey' | 'iteration'>) {
  // messageKey = HMAC(chainKey, "message_key"), chainKey' = HMAC(chainKey, "chain_key")
  const mac = primitives.hmacSha256(chainKey);
  return { messageKey: mac(MESSAGE_KEY), nextChainKey: mac(CHAIN_KEY), iteration };
}

/** The key of the next message, past which the state moves. */
export function nextMessageKey(state: SenderKeyState): Bytes {
  const { messageKey, nextChainKey, iteration } = ratchetChainKey(state);
  state.chainKey = nextChainKey;
  state.iteration = iteration + 1;
  return messageKey;
}

function skipTo(state: SenderKeyState, iteration: number) {
  const { skippedKeys } = state;
  while (state.iteration < iteration) skippedKeys.set(state.iteration, toBase64(nextMessageKey(state)));
  const surplus = skippedKeys.size - MAX_SKIPPED;
  if (surplus <= 0) return;
  for (const oldest of [...skippedKeys.keys()].sort((a, b) => a - b).slice(0, surplus)) skippedKeys.delete(oldest);
}

/** Takes the key of a message that was received. There is no second time. */
export function takeMessageKey(state: SenderKeyState, iteration: number): Bytes {
  const skipped = state.skippedKeys.get(iteration);
  if (skipped) {
    state.skippedKeys.delete(iteration);
    return fromBase64(skipped);
  }
  if (iteration < state.iteration) throw new E2EError('Message key expired or already used', 'GROUP_MESSAGE_KEY_EXPIRED');
  if (iteration - state.iteration > MAX_SKIPPED) throw new E2EError('Too many skipped messages', 'GROUP_TOO_MANY_SKIPPED_MESSAGES');
  state.firstIteration ??= state.iteration;
  skipTo(state, iteration);
  return nextMessageKey(state);
}

/**
 * A sender hands over the same key before each message, one step further on. What is known leads there too, unless too many messages
 * are missing in between. An earlier place than the first known one opens the messages up to there, and none a second time.
 */
export function joinSenderKeys(known: SenderKeyState, received: SenderKeyState): SenderKeyState {
  const { firstIteration = known.iteration, skippedKeys } = known;
  if (received.iteration - known.iteration > MAX_SKIPPED) return { ...received, skippedKeys };
  const earliest = received.iteration;
  if (earliest >= firstIteration || firstIteration - earliest > MAX_SKIPPED) return known;
  const earlier = { ...received, skippedKeys: new Map(skippedKeys) };
  skipTo(earlier, firstIteration);
  return { ...known, skippedKeys: earlier.skippedKeys, firstIteration: earliest };
}

export const serializeSenderKeyState = (state: SenderKeyState): StoredSenderKey => ({
  senderKeyId: state.senderKeyId,
  chainKey: toBase64(state.chainKey),
  publicSigningKey: toBase64(state.publicSigningKey),
  privateSigningKey: state.privateSigningKey && toBase64(state.privateSigningKey),
  iteration: state.iteration,
  skippedKeys: [...state.skippedKeys],
  groupEpoch: state.groupEpoch,
  firstIteration: state.firstIteration,
  identity: state.identity,
});

/** Reads the names of either case: some clients stored them in snake case. */
export function deserializeSenderKeyState(stored: Partial<StoredSenderKey>): SenderKeyState {
  const older = stored as Record<string, unknown>;
  const read = <Name extends keyof StoredSenderKey>(name: Name, snakeName: string) =>
    (stored[name] ?? older[snakeName]) as StoredSenderKey[Name] | undefined;
  const privateKey = read('privateSigningKey', 'private_signing_key');
  return {
    senderKeyId: read('senderKeyId', 'sender_key_id') ?? 0,
    chainKey: fromBase64(read('chainKey', 'chain_key') ?? ''),
    publicSigningKey: fromBase64(read('publicSigningKey', 'public_signing_key') ?? ''),
    ...(privateKey && { privateSigningKey: fromBase64(privateKey) }),
    iteration: stored.iteration ?? 0,
    skippedKeys: new Map(read('skippedKeys', 'skipped_keys')),
    groupEpoch: read('groupEpoch', 'group_epoch'),
    firstIteration: stored.firstIteration,
    identity: stored.identity,
  };
}
