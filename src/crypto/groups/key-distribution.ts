import { fetchGroupParticipantsWithDevices } from '@/api/requests/participants-api';
import type { Message as StoredMessage } from '@/data/schema/messages';
import { ask, type PushChannel } from '@/line/ask';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { SIGNAL_MESSAGE_TYPE } from '../constants';
import { E2EError, type E2EErrorCode, getE2EErrorCode } from '../e2e-error';
import { fetchUserDevices } from '../keys/key-server';
import type { Device } from '../sessions/device-address';
import type { EncryptedMessage, PairwiseMessageType } from '../sessions/encryption-service';
import type { SessionBuilderService } from '../sessions/session-builder';
import { Withheld } from '../sessions/withheld';
import type { Message } from '../signal/session-cipher';
import { clearDistributionFailures, type DistributionFailure, recordDistributionFailures } from './distribution-failures';
import type { GroupCipherService, SenderKeyDistribution } from './group-cipher';
import type { HoldersTimes, KeyHolders } from './key-holders';

/** What a message that is sent again says in clear text, beside what was encrypted for the one device that asked for it. */
export type RedeliveredMessage = Pick<StoredMessage, 'id' | 'conversationId' | 'type' | 'createdAt' | 'replyToMessageId' | 'forwardCount'> &
  Pick<EncryptedMessage, 'recipients' | 'senderId' | 'senderDeviceId'>;

type Refusal = { message?: string; reason?: string; code?: string; error_code?: string; errorCode?: string };

function refusal(event: string, reply: Refusal | string | null): E2EError {
  const { message, reason, ...codes } = typeof reply === 'object' && reply ? reply : ({} as Refusal);
  const serverCode = codes.code ?? codes.error_code ?? codes.errorCode;
  const text = message || reason || (typeof reply === 'string' && reply) || 'push error';
  return new E2EError(text, mapServerPushErrorCode(serverCode) ?? 'CHANNEL_PUSH_FAILED', undefined, { event, serverCode });
}

/** Gives nothing for a code that isn't one of the server's. */
export const mapServerPushErrorCode = (code: unknown): E2EErrorCode | undefined => getE2EErrorCode({ code: `SERVER_${code}` });

export type DistributionResult = {
  /** the key that was handed over */
  senderKeyId: number;
  success: Device[];
  failed: DistributionFailure[];
};
/** What each device decrypts. Peers rely on the names. */
export type SenderKeyDistributionPlaintext = {
  type: 'sender_key_distribution';
  conversationId: string;
  senderUserId: string;
  senderDeviceId: string;
  groupEpoch: number;
  distribution: SenderKeyDistribution;
  /** for the sender's own devices */
  holders?: HoldersTimes;
};
type DistributionMessage = {
  user_id: string;
  device_id: string;
  ciphertext: string;
  message_type: PairwiseMessageType;
  group_epoch: number;
};

/** The sessions with so many devices cost one transaction. */
const AT_ONCE = 100;
const PER_PUSH = 50;

function* slices<Item>(items: Item[], size: number) {
  for (let at = 0; at < items.length; at += size) yield items.slice(at, at + size);
}

/**
 * What devices need of each other to read a conversation. It goes over the conversation's channel, which the caller has joined; the
 * server hands it to the device that is named.
 */
export class KeyDistributionService {
  /** @public */
  readonly mapServerPushErrorCode = mapServerPushErrorCode;

  constructor(
    private readonly cipher: Pick<GroupCipherService, 'createDistributionMessage' | 'rotateSenderKey'>,
    private readonly sessions: SessionBuilderService,
    private readonly currentUserId: string,
    private readonly currentDeviceId: string,
    private readonly holders: Pick<KeyHolders, 'among' | 'changes' | 'add' | 'remove' | 'times'>,
  ) {}

  /** What follows on the session with the device no longer sets it up. @public */
  clearPendingPreKey = (userId: string, deviceId: string) => this.sessions.clearPendingPreKey(userId, deviceId);

  /** For whoever has something of their own to say to one device. @public */
  async ensureSessionCipher(userId: string, deviceId: string, { forceRebuild = false } = {}) {
    if (forceRebuild) await this.sessions.rebuildSession(userId, deviceId);
    else if (!(await this.sessions.hasSession(userId, deviceId))) await this.sessions.buildSession(userId, deviceId);
    return this.sessions.getSessionCipher(userId, deviceId);
  }

  /** Gives the answer. Fails when it is a refusal, or doesn't come in time. */
  async pushWithAck(channel: PushChannel, event: string, payload: object, timeoutMs?: number): Promise<unknown> {
    const { status, response } = await ask(channel, event, payload, timeoutMs);
    if (status === 'timeout') throw new E2EError(`${event} timeout`, 'CHANNEL_PUSH_TIMEOUT');
    if (status === 'error') throw refusal(event, response as Refusal | string | null);
    return response;
  }

  /**
   * Hands this device's key to every other device in the group: a new one, if it was made for an earlier epoch. A device that can't be
   * encrypted for doesn't hold up the others. Who has yet to ask for the epoch gives its promise: the devices are asked for meanwhile.
   *
   * When it `isFollowed` by texts on the same channel, the last answer isn't waited for: the server hands over in their order what comes
   * there. Whoever should lack the key all the same asks for it.
   */
  async distributeSenderKey(
    conversationId: string,
    epoch: number | Promise<number>,
    channel: PushChannel,
    { isFollowed = false } = {},
  ): Promise<DistributionResult> {
    const askedAt = clock.now();
    const [groupEpoch, participants] = await Promise.all([epoch, fetchGroupParticipantsWithDevices(conversationId)]);
    const own = participants.find(({ userId }) => userId === this.currentUserId);
    // What they can't open they may ask for, if they were there when it was written.
    if (own) await this.sessions.noteDevices(this.currentUserId, own.devices, askedAt);
    const named = participants.flatMap(({ userId }) => userId || []);
    const entitled = await this.holders.among(conversationId, named);
    const { fresh, gone } = await this.holders.changes(conversationId, entitled);
    if (gone.length) {
      // With the former key they would read on, if the server kept quiet about a new epoch.
      await this.cipher.rotateSenderKey(conversationId, groupEpoch);
      await this.holders.remove(conversationId, gone);
    }
    await this.holders.add(conversationId, fresh);
    const distribution = await this.cipher.createDistributionMessage(conversationId, groupEpoch);
    const holders = new Set(entitled);
    const targets = participants.flatMap(({ userId, devices }) =>
      devices.flatMap(({ deviceId }) => (holders.has(userId) && deviceId && deviceId !== this.currentDeviceId ? { userId, deviceId } : [])),
    );
    const plaintext = await this.plaintextOf(distribution, conversationId, groupEpoch, targets);
    const entries: DistributionMessage[] = [];
    const failed: DistributionFailure[] = [];
    for (const devices of slices(targets, AT_ONCE)) {
      const messages = await this.sessions.encryptForDevices(devices, plaintext, nameOf(conversationId), this.currentUserId);
      devices.forEach((device, at) => {
        const message = messages[at] as Message | Error;
        if (message instanceof Withheld) return;
        if (message instanceof Error) failed.push({ ...device, error: message.message || 'Unknown error' });
        else entries.push(entryFor(device, message, groupEpoch));
      });
    }
    const batches = [...slices(entries, PER_PUSH)];
    const last = isFollowed ? batches.pop() : undefined;
    for (const batch of batches) await this.push(conversationId, batch, channel);
    if (last) this.push(conversationId, last, channel).catch((failure) => log.warn('[E2E] Some may have to ask for the key:', failure));
    const success = entries.map(deviceOf);
    const noted = recordDistributionFailures(conversationId, failed).then(() => clearDistributionFailures(conversationId, success));
    if (!isFollowed) await noted;
    return { senderKeyId: distribution.senderKeyId, success, failed };
  }

  /** The key as it stands. With a forced rebuild also a device that can't read the present session gets it. */
  async distributeSenderKeyToDevice(
    conversationId: string,
    userId: string,
    deviceId: string,
    groupEpoch: number,
    channel: PushChannel,
    { forceSessionRebuild = false } = {},
  ) {
    const device = { userId, deviceId };
    await this.admit(conversationId, userId);
    try {
      const plaintext = await this.plaintextOf(await this.cipher.createDistributionMessage(conversationId), conversationId, groupEpoch, [
        device,
      ]);
      const [message] = forceSessionRebuild
        ? [await this.sessions.encryptOnNewSession(device, plaintext(device), nameOf(conversationId))]
        : await this.sessions.encryptForDevices([device], plaintext, nameOf(conversationId));
      if (!message || message instanceof Error) throw message;
      await this.push(conversationId, [entryFor(device, message, groupEpoch)], channel);
      await clearDistributionFailures(conversationId, [device]);
    } catch (failure) {
      const error = (failure instanceof Error && failure.message) || 'Unknown error';
      await recordDistributionFailures(conversationId, [{ ...device, error }]);
      throw failure;
    }
  }

  async distributeSenderKeyToMember(conversationId: string, userId: string, groupEpoch: number, channel: PushChannel) {
    await this.admit(conversationId, userId);
    for (const { deviceId } of await fetchUserDevices(userId)) {
      if (!deviceId || deviceId === this.currentDeviceId) continue;
      await this.distributeSenderKeyToDevice(conversationId, userId, deviceId, groupEpoch, channel).catch((failure) =>
        log.error(`[E2E] Failed to distribute sender key to ${userId}:${deviceId}`, failure),
      );
    }
  }

  private async admit(conversationId: string, userId: string) {
    const entitled = await this.holders.among(conversationId, [userId]);
    if (!entitled.length) throw new Withheld('not-shown', userId);
    await this.holders.add(conversationId, (await this.holders.changes(conversationId, entitled)).fresh);
  }

  private async plaintextOf(distribution: SenderKeyDistribution, conversationId: string, groupEpoch: number, devices: Device[]) {
    const sender = { senderUserId: this.currentUserId, senderDeviceId: this.currentDeviceId };
    const text: SenderKeyDistributionPlaintext = { type: 'sender_key_distribution', conversationId, ...sender, groupEpoch, distribution };
    const encode = (plain: SenderKeyDistributionPlaintext) => new TextEncoder().encode(JSON.stringify(plain));
    const forOthers = encode(text);
    const isOwn = ({ userId }: Device) => userId === this.currentUserId;
    const forOwn = devices.some(isOwn) ? encode({ ...text, holders: await this.holders.times(conversationId) }) : forOthers;
    return (device: Device) => (isOwn(device) ? forOwn : forOthers);
  }

  private push(conversationId: string, entries: DistributionMessage[], channel: PushChannel) {
    const payload = { conversation_id: conversationId, distribution_messages: entries };
    return this.pushWithAck(channel, 'sender_key_distribution', payload);
  }

  requestSenderKey(conversationId: string, userId: string, deviceId: string, channel: PushChannel) {
    return this.pushWithAck(channel, 'request_sender_key', target(conversationId, userId, deviceId));
  }

  requestDirectSessionReset(conversationId: string, userId: string, deviceId: string, channel: PushChannel) {
    return this.pushWithAck(channel, 'request_direct_session_reset', target(conversationId, userId, deviceId));
  }

  requestMessageRedelivery(conversationId: string, userId: string, deviceId: string, messageId: string, channel: PushChannel) {
    const payload = { ...target(conversationId, userId, deviceId), message_id: messageId };
    return this.pushWithAck(channel, 'request_message_redelivery', payload);
  }

  sendDirectMessageRedelivery(conversationId: string, userId: string, deviceId: string, message: RedeliveredMessage, channel: PushChannel) {
    const payload = { ...target(conversationId, userId, deviceId), message: redeliveryEnvelope(message) };
    return this.pushWithAck(channel, 'direct_message_redelivery', payload);
  }
}

const entryFor = ({ userId, deviceId }: Device, { type, body }: Message, groupEpoch: number): DistributionMessage => ({
  user_id: userId,
  device_id: deviceId,
  ciphertext: body,
  message_type: type === SIGNAL_MESSAGE_TYPE.PreKeyWhisperMessage ? 'prekey' : 'whisper',
  group_epoch: groupEpoch,
});
const nameOf = (conversationId: string) => `key of ${conversationId}`;
const deviceOf = ({ user_id: userId, device_id: deviceId }: DistributionMessage): Device => ({ userId, deviceId });

const target = (conversationId: string, userId: string, deviceId: string) => ({
  conversation_id: conversationId,
  target_user_id: userId,
  target_device_id: deviceId,
});

const redeliveryEnvelope = (message: RedeliveredMessage) => ({
  id: message.id,
  conversation_id: message.conversationId,
  type: message.type,
  encryption_version: 1,
  recipients: message.recipients.map(({ userId, deviceId, ciphertext, messageType }) => ({
    user_id: userId,
    device_id: deviceId,
    ciphertext,
    message_type: messageType,
  })),
  created_at: message.createdAt,
  sender_id: message.senderId,
  sender_device_id: message.senderDeviceId,
  ...(message.replyToMessageId && { reply_to_message_id: message.replyToMessageId }),
  ...(message.forwardCount && { forward_count: message.forwardCount }),
});
