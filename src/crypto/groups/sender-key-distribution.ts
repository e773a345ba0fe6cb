import { snakeToCamelCase } from '@/api/requests/key-case';
import type { Database } from '@/data/database';
import { log, reasonOf } from '@/platform/basics/log';
import { E2EError } from '../e2e-error';
import { decryptFromNewIdentity } from '../sessions/decrypt-again';
import type { PairwiseMessageType } from '../sessions/encryption-service';
import type { Opened } from '../sessions/open-together';
import { SessionBuilderService } from '../sessions/session-builder';
import { isProtocolFailure } from '../sessions/session-changes';
import { receiveSenderKey } from './group-cipher';
import { GroupEpochStore } from './group-epoch-store';
import type { StoredSenderKey } from './sender-key-record';
import { type SenderKeyAddress, SignalSenderKeyStore } from './sender-key-store';
import { inSenderKeyTurn } from './sender-key-turns';

type Fields = Record<string, unknown>;
type Received = SenderKeyAddress & { ciphertext: string; messageType: PairwiseMessageType; groupEpoch?: number };
/** The sender whose messages may open now. */
export type ReceivedDistributionResult = SenderKeyAddress & {
  groupEpoch?: number;
  /** what came along, if it is another device of the person, and the identity that says so */
  holders?: unknown;
  identity?: string;
};

const text = (value: unknown) => (typeof value === 'string' ? value : '');
const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {});
/** Each field under its camelCase name, which wins over the other. */
const inCamelCase = (value: unknown): Fields => ({ ...snakeToCamelCase<Fields>(fieldsOf(value)), ...fieldsOf(value) });

export function toNumberOrUndefined(value: unknown): number | undefined {
  if (typeof value !== 'number' && typeof value !== 'string') return undefined;
  const number = Number(value);
  return Number.isNaN(number) ? undefined : number;
}

export function normalizeIncomingPayload(event: Fields): Received {
  const payload = inCamelCase(event.message ?? event);
  return {
    conversationId: text(payload.conversationId),
    senderUserId: text(payload.senderUserId),
    senderDeviceId: text(payload.senderDeviceId),
    ciphertext: text(payload.ciphertext),
    messageType: payload.messageType === 'prekey' ? 'prekey' : 'whisper',
    groupEpoch: toNumberOrUndefined(payload.groupEpoch),
  };
}

function parse(plaintext: Uint8Array): Fields {
  try {
    return inCamelCase(JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(plaintext)));
  } catch (failure) {
    const message = 'Failed to decode sender key distribution payload';
    throw new E2EError(message, 'SENDER_KEY_DISTRIBUTION_INVALID_PAYLOAD', failure as Error);
  }
}

function keyOf({ distribution }: Fields, groupEpoch: number | undefined): StoredSenderKey | undefined {
  const key = inCamelCase(distribution);
  const senderKeyId = toNumberOrUndefined(key.senderKeyId ?? key.chainId);
  const [chainKey, publicSigningKey] = [text(key.chainKey), text(key.publicSigningKey)];
  if (senderKeyId === undefined || !chainKey || !publicSigningKey) return undefined;
  return { senderKeyId, chainKey, publicSigningKey, iteration: toNumberOrUndefined(key.iteration) ?? 0, groupEpoch };
}

/** Takes in the keys that other devices hand to this one. */
export class SenderKeyDistributionService {
  readonly normalizeIncomingPayload = normalizeIncomingPayload;
  readonly toNumberOrUndefined = toNumberOrUndefined;
  private readonly sessions: SessionBuilderService;
  private readonly senderKeys: SignalSenderKeyStore;
  private readonly epochs: GroupEpochStore;

  constructor(private readonly db: Database) {
    this.sessions = new SessionBuilderService(db);
    this.senderKeys = new SignalSenderKeyStore(db);
    this.epochs = new GroupEpochStore(db);
  }

  /**
   * Gives nothing when the event brings no key. It takes its turn at once, before the messages that come after it. Keys of earlier
   * epochs are kept too: what was written with them may still be on its way.
   */
  async processReceivedDistribution(event: Fields): Promise<ReceivedDistributionResult | undefined> {
    const received = normalizeIncomingPayload(event);
    const { senderUserId, senderDeviceId, ciphertext } = received;
    if (senderUserId && senderDeviceId && ciphertext) return inSenderKeyTurn(received, () => this.open(received));
    const isThere = { hasConversationId: received.conversationId, hasSenderUserId: senderUserId, hasSenderDeviceId: senderDeviceId };
    const flags = Object.entries({ ...isThere, hasCiphertext: ciphertext }).map(([name, value]) => `${name}: ${Boolean(value)}`);
    log.warn('[E2E] sender_key_received missing required fields', flags.join(', '));
    return undefined;
  }

  private async open(received: Received): Promise<ReceivedDistributionResult | undefined> {
    const { senderUserId, senderDeviceId } = received;
    const opened = await this.decrypt(received);
    const payload = opened && parse(opened.plaintext);
    if (payload?.type !== 'sender_key_distribution') return undefined;
    const conversationId = received.conversationId || text(payload.conversationId);
    if (!conversationId) return ignore('sender_key_distribution missing conversation id');
    const address = { conversationId, senderUserId, senderDeviceId };
    // What the sender wrote is what counts; the rest was added on the way.
    const isSame = Object.entries(address).every(([name, value]) => (payload[name] ?? value) === value);
    if (!isSame) return ignore(`Ignoring a sender key of ${senderUserId}:${senderDeviceId} that names another sender or conversation`);

    const groupEpoch = toNumberOrUndefined(payload.groupEpoch) ?? received.groupEpoch;
    const key = keyOf(payload, groupEpoch);
    if (!key) return ignore('sender_key_distribution missing key material');
    const store = () => receiveSenderKey(this.senderKeys, address, { ...key, identity: opened?.identity });
    await (received.conversationId ? store() : inSenderKeyTurn(address, store));
    const said = payload.holders !== undefined && { holders: payload.holders, identity: opened?.identity };
    return { ...address, ...said, groupEpoch: groupEpoch && Math.max(groupEpoch, await this.epochs.getEpoch(conversationId)) };
  }

  /** Gives nothing for one that was read before: after a broken connection the server hands over again what may have been lost. */
  private async decrypt(received: Received): Promise<Opened | undefined> {
    const { senderUserId, senderDeviceId, ciphertext, messageType } = received;
    const cipher = this.sessions.getSessionCipher(senderUserId, senderDeviceId);
    const open = {
      prekey: () => cipher.decryptPreKeyWhisperMessage(ciphertext),
      whisper: () => cipher.decryptWhisperMessage(ciphertext),
      'new identity': () => decryptFromNewIdentity(this.db, { userId: senderUserId, deviceId: senderDeviceId }, ciphertext),
    };
    const attempts: { stage: string; messageType: string; error: string }[] = [];
    let last: unknown;
    const trials: (keyof typeof open)[] = messageType === 'prekey' ? ['prekey', 'whisper'] : ['whisper', 'prekey'];
    for (const trial of trials) {
      try {
        return await open[trial]();
      } catch (failure) {
        if (isProtocolFailure(failure, 'repeated')) return undefined;
        if (isProtocolFailure(failure, 'forged', 'unknown-session') && (await this.isKnown(received))) return undefined;
        if (isProtocolFailure(failure, 'untrusted-identity')) trials.push('new identity');
        attempts.push({ stage: 'initial', messageType: trial, error: reasonOf(failure) });
        last = failure;
      }
    }
    throw new E2EError(
      'Failed to decrypt sender key distribution message after session reset',
      'SENDER_KEY_DISTRIBUTION_DECRYPT_FAILED',
      last instanceof Error ? last : undefined,
      { senderUserId, senderDeviceId, messageType, attempts },
    );
  }

  /**
   * Once both sides have written on, their session no longer knows a repeated one from a forged one. Asking for the key again would cost
   * them a new session after each broken connection. What the key here doesn't open is asked for by itself.
   */
  private async isKnown({ groupEpoch = Number.POSITIVE_INFINITY, ...sender }: Received): Promise<boolean> {
    const record = await this.senderKeys.loadSenderKey(sender);
    return (record?.groupEpoch ?? -1) >= groupEpoch;
  }
}

function ignore(reason: string): undefined {
  log.warn(`[E2E] ${reason}`);
}
