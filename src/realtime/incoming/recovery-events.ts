import { isGroupConversationType } from '@/chat/group-conversation';
import { messageToPlaintext } from '@/crypto/payload-codec';
import { normalizeDeviceId } from '@/crypto/sessions/device-address';
import { SessionBuilderService } from '@/crypto/sessions/session-builder';
import { awaitsAgreement, Withheld } from '@/crypto/sessions/withheld';
import { findFriend } from '@/data/conversations/friend';
import type { MessageWithRelations } from '@/data/messages/message-reader';
import { log } from '@/platform/basics/log';
import type { Topic } from '../line/topic-registry';
import type { OwnDevice } from '../own-device';
import { withoutLocalFiles } from './clean-incoming';
import { insist } from './insist';
import { textOf, textsOf } from './payload-shapes';
import { Throttle } from './recovery-requests';

const PAUSE_MS = 15_000;
/** so long the tabs of a browser may take to hear of the same request */
const TOGETHER_MS = 5000;
const MEMBERS: unknown[] = ['active', 'pending'];

type Request = { conversationId: string; requesterUserId: string; requesterDeviceId: string };

/** Answers devices that can't open what this one sent. */
export class RecoveryEvents {
  private readonly resets: Throttle;
  private readonly redeliveries: Throttle;
  private readonly senderKeys: Throttle;
  private readonly sessions: SessionBuilderService;
  /** what can be answered only once the writer has agreed to the requester's new identity */
  private readonly withheld = new Map<string, { userId: string; serve: () => Promise<unknown> }>();

  constructor(private readonly device: OwnDevice) {
    this.sessions = new SessionBuilderService(device.instance.db);
    const once = (what: string, ms: number) => new Throttle(`${device.deviceId}:answer:${what}`, ms);
    this.resets = once('reset', PAUSE_MS);
    this.redeliveries = once('message', PAUSE_MS);
    this.senderKeys = once('key', TOGETHER_MS);
  }

  follow(topic: Topic) {
    const serve = (event: string, answer: (request: Request, payload: Record<string, unknown>) => Promise<unknown>) =>
      topic.on(event, async (payload) => {
        const request = textsOf(payload, 'conversationId', 'requesterUserId', 'requesterDeviceId');
        if (!request || !this.isMeant(payload) || !(await this.isMember(request))) return;
        const attempt = () =>
          answer(request, payload as Record<string, unknown>).catch((failure) => {
            log.error(`[E2E] Failed to handle ${event}:`, failure);
            const key = `${event}:${Object.values(request).join(':')}:${textOf(payload as Record<string, unknown>, 'messageId')}`;
            if (awaitsAgreement(failure)) this.withheld.set(key, { userId: request.requesterUserId, serve: attempt });
          });
        await attempt();
      });
    serve('request_direct_session_reset', this.resetSession);
    serve('request_message_redelivery', this.redeliver);
    serve('request_sender_key', this.sendSenderKey);
  }

  /** The writer has agreed to an identity of the person: what they asked for meanwhile is sent. */
  release(userId: string) {
    for (const [key, request] of this.withheld) {
      if (request.userId !== userId) continue;
      this.withheld.delete(key);
      void request.serve();
    }
  }

  private isMeant(payload: unknown) {
    const target = textsOf(payload, 'targetDeviceId')?.targetDeviceId;
    return !target || target === this.device.deviceId;
  }

  /** Whoever has left a conversation gets nothing of it any more, nor does a third person in a chat for two. */
  private async isMember({ conversationId, requesterUserId }: Request) {
    const { conversations, instance, userId } = this.device;
    const participant = await conversations.getParticipant(conversationId, requesterUserId);
    if (!MEMBERS.includes(participant?.status)) return false;
    return requesterUserId === userId || (await findFriend(instance.powerSync, conversationId, userId))(requesterUserId);
  }

  /** Whoever joins a group reads from then on; so does a device that signs in with this account, which may be anybody's. */
  private async isOfTheirTime(message: MessageWithRelations, { requesterUserId, requesterDeviceId }: Request) {
    const { conversations, encryption, groups, userId } = this.device;
    const { conversationId, createdAt, status, statusUpdatedAt } = message;
    if (requesterUserId === userId) {
      const met = await encryption.getTrustState(userId, normalizeDeviceId(requesterDeviceId));
      return met !== undefined && (status === 'sending' || met.firstSeenAt <= (statusUpdatedAt ?? createdAt));
    }
    const isGroup = isGroupConversationType((await conversations.getConversation(conversationId))?.type);
    return !isGroup || groups.readers.couldRead(message, requesterUserId);
  }

  private resetSession = async ({ conversationId, requesterUserId, requesterDeviceId }: Request) => {
    const requester = JSON.stringify([requesterUserId, requesterDeviceId]);
    if (!(await this.resets.take(requester))) return;
    await this.sessions.rebuildSession(requesterUserId, requesterDeviceId);
    log.warn(`[E2E] Rebuilt direct session for requester ${requester} in conversation ${conversationId}`);
  };

  private sendSenderKey = async ({ conversationId, requesterUserId, requesterDeviceId }: Request) => {
    const { groups } = this.device;
    const key = JSON.stringify([conversationId, requesterUserId, requesterDeviceId]);
    if (!(await this.senderKeys.take(key))) return;
    try {
      const epoch = await groups.cipher.fetchGroupEpoch(conversationId);
      await insist(this.device, conversationId, (channel) =>
        groups.distribution.distributeSenderKeyToDevice(conversationId, requesterUserId, requesterDeviceId, epoch, channel, {
          forceSessionRebuild: true,
        }),
      );
    } catch (failure) {
      this.senderKeys.release(key);
      throw failure;
    }
  };

  private redeliver = async (request: Request, payload: Record<string, unknown>) => {
    const { conversationId, requesterUserId, requesterDeviceId } = request;
    const messageId = textOf(payload, 'messageId');
    const whom = `${requesterUserId}:${requesterDeviceId}`;
    const key = JSON.stringify([requesterUserId, requesterDeviceId, messageId]);
    if (!messageId || !(await this.redeliveries.take(key))) return;
    try {
      const message = await this.device.messages.getMessage(messageId);
      if (!message) return log.warn(`[E2E] Redelivery requested for unknown message ${messageId}`);
      if (!this.device.isItself(message.senderId, message.senderDeviceId))
        return log.warn(`[E2E] Redelivery requested for message ${messageId} not written on this device`);
      if (message.conversationId !== conversationId)
        return log.warn(
          `[E2E] Redelivery conversation mismatch for ${messageId}: expected ${conversationId}, got ${message.conversationId}`,
        );
      if (message.deletedAt || !(await this.isOfTheirTime(message, request))) return;
      const { recipients, senderDeviceId } = await this.encryptFor(message, requesterUserId, requesterDeviceId);
      await insist(this.device, conversationId, (channel) =>
        this.device.groups.distribution.sendDirectMessageRedelivery(
          conversationId,
          requesterUserId,
          requesterDeviceId,
          { ...message, recipients, senderDeviceId },
          channel,
        ),
      );
      log.warn(`[E2E] Sent direct message redelivery for ${messageId} to ${whom}`);
    } catch (failure) {
      // The former identity has read it: whoever asks now is somebody else, or has it elsewhere.
      if (failure instanceof Withheld && failure.reason === 'read-before') return log.warn(`[E2E] ${messageId}: ${failure.message}`);
      // Nothing went out: the next request is served at once.
      this.redeliveries.release(key);
      throw failure;
    }
  };

  private encryptFor(message: MessageWithRelations, userId: string, deviceId: string) {
    const plaintext = messageToPlaintext(withoutLocalFiles(message));
    return this.device.encryption.encryptMessageForDevice(plaintext, userId, deviceId, message.conversationId, message.id, {
      forceSessionRebuild: true,
    });
  }
}
