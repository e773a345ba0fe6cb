import { withoutLocalFiles } from '@/chat/clean-incoming';
import { messageToPlaintext, passageOf } from '@/crypto/payload-codec';
import { SessionBuilderService } from '@/crypto/sessions/session-builder';
import { awaitsAgreement, Withheld } from '@/crypto/sessions/withheld';
import type { Circle } from '@/data/conversations/friend';
import type { MessageWithRelations } from '@/data/messages/message-reader';
import { ContactRepository } from '@/data/people/contact-repository';
import type { Message } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { type Topic, withConversationChannel } from '@/line/topic-registry';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { idsFrom } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { claim } from '@/platform/tabs/claim';
import { textOf, textsOf } from './payload-shapes';

/** so long the tabs of a browser may take to hear of the same request: one of them answers. Whoever asks waits longer before asking again. */
const TOGETHER_MS = 5000;
/** so long a device may have been signed in before it has keys, and is seen among the others */
const SIGN_IN_MS = 15_000;
/** so long somebody may have been asking others before */
const ASKING_MS = 600_000;
/** so long after a message nobody wonders that its writer is there */
const SEEN_MS = 60_000;
const MEMBERS: unknown[] = ['active', 'pending'];

/** Of several who could be the friend nobody is. */
const isFriend = (userId: string, circle?: Circle) => circle?.friendIds.join() === userId;

const correctedAt = ({ editHistory }: Pick<Message, 'editHistory'>) => editHistory?.at(-1)?.editedAt;

type Request = { conversationId: string; requesterUserId: string; requesterDeviceId: string };
type Payload = Record<string, unknown>;

/** Answers devices that can't open what this one sent. Whoever hears nothing asks again. */
export class RecoveryEvents {
  private readonly sessions: SessionBuilderService;
  /** what can be answered only once the person has agreed to a device, be it the requester's or the one of their own that has written it */
  private readonly withheld = new Map<string, { userId: string; serve: () => Promise<unknown> }>();
  /** since when a device has been asking for what others have written */
  private readonly askedAt = new Map<string, number>();

  /** what somebody blocked has asked for in a group: an answer would tell them that this device is on */
  private readonly unseen = new Map<string, { conversationId: string; serve: () => Promise<unknown> }>();
  private readonly contacts: ContactRepository;

  constructor(private readonly device: OwnDevice) {
    const { db, powerSync } = device.instance;
    this.sessions = new SessionBuilderService(db);
    this.contacts = new ContactRepository(db, powerSync);
  }

  /** Until the returned function is called. */
  follow(topic: Topic): () => void {
    const serve = (event: string, answer: (request: Request, payload: Payload) => Promise<unknown>) =>
      topic.on(event, async (payload) => {
        const request = textsOf(payload, 'conversationId', 'requesterUserId', 'requesterDeviceId');
        if (!request || !this.isMeant(payload) || !(await this.isMember(request))) return;
        const key = JSON.stringify([event, ...Object.values(request), textOf(payload as Payload, 'messageId')]);
        const attempt = async () => {
          const release = await claim(`${this.device.deviceId}:answer:${key}`, TOGETHER_MS);
          if (!release) return;
          await answer(request, payload as Payload).catch((failure) => {
            // Nothing was sent, so a repeated request isn't held back as a duplicate.
            release();
            log.error(`[E2E] Failed to handle ${event}:`, failure);
            if (awaitsAgreement(failure)) this.withheld.set(key, { userId: failure.userId, serve: attempt });
          });
        };
        if (await this.maySee(request)) await attempt();
        else if ((await this.device.circleOf(request.conversationId))?.isGroup)
          this.unseen.set(key, { conversationId: request.conversationId, serve: attempt });
      });
    serve('request_direct_session_reset', this.resetSession);
    serve('request_message_redelivery', this.redeliver);
    serve('request_sender_key', this.sendSenderKey);
    return events.on('textsStored', ({ userId, conversationId, messages }) => {
      if (userId !== this.device.userId || !messages.some(({ senderId }) => senderId === userId)) return;
      for (const [key, request] of this.unseen)
        if (request.conversationId === conversationId && this.unseen.delete(key)) void request.serve();
    });
  }

  /** Whoever is blocked hears of this device only where its person has just written to a group of both, and so is seen to be there. */
  private async maySee({ requesterUserId, conversationId }: Request) {
    const { userId, messages } = this.device;
    if (!(await this.contacts.getContactByUserId(userId, requesterUserId))?.isBlocked) return true;
    const [lately, soon] = [-SEEN_MS, SEEN_MS].map((ms) => new Date(clock.shared() + ms).toISOString()) as [string, string];
    return (await this.device.circleOf(conversationId))?.isGroup === true && messages.hasWritten(conversationId, userId, lately, soon);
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

  /**
   * Whoever has left a conversation gets nothing of it any more, nor does a third person in a chat for two. While nobody knows which of both
   * it is, nobody gets anything.
   */
  private async isMember({ conversationId, requesterUserId }: Request) {
    const { conversations, userId } = this.device;
    const participant = await conversations.getParticipant(conversationId, requesterUserId);
    if (!MEMBERS.includes(participant?.status)) return false;
    if (requesterUserId === userId) return true;
    const circle = await this.device.circleOf(conversationId);
    return circle?.isGroup === true || isFriend(requesterUserId, circle);
  }

  private async exchange<Result>(conversationId: string, push: (channel: Topic['channel']) => Promise<Result>) {
    const socket = this.device.socket();
    if (!socket) throw new Error('No connection');
    return withConversationChannel(socket, conversationId, ({ channel }) => push(channel));
  }

  private resetSession = async ({ conversationId, requesterUserId, requesterDeviceId }: Request) => {
    await this.sessions.rebuildSession(requesterUserId, requesterDeviceId);
    log.warn(`[E2E] Rebuilt direct session for requester ${requesterUserId}:${requesterDeviceId} in conversation ${conversationId}`);
  };

  private sendSenderKey = async ({ conversationId, requesterUserId, requesterDeviceId }: Request) => {
    // A chat for two has none, and making one would make a group of it.
    if (!(await this.device.circleOf(conversationId))?.isGroup) return;
    const { cipher, distribution } = this.device.groups;
    const epoch = await cipher.fetchGroupEpoch(conversationId);
    await this.exchange(conversationId, (channel) =>
      distribution.distributeSenderKeyToDevice(conversationId, requesterUserId, requesterDeviceId, epoch, channel, {
        forceSessionRebuild: true,
      }),
    );
  };

  private redeliver = async (request: Request, payload: Payload) => {
    const { requesterUserId, requesterDeviceId } = request;
    const messageId = textOf(payload, 'messageId');
    if (!messageId) return;
    const message = await this.device.messages.getMessage(messageId);
    const refusal = await this.refusalOf(messageId, message, request);
    if (refusal || !message) return this.refuse(messageId, request, refusal);
    try {
      const { recipients, senderDeviceId } = await this.encryptFor(message, requesterUserId, requesterDeviceId);
      await this.give({ ...message, recipients, senderDeviceId }, request);
      log.warn(`[E2E] Sent direct message redelivery for ${messageId} to ${requesterUserId}:${requesterDeviceId}`);
    } catch (failure) {
      // The former identity has read it, or it was for others only: whoever asks now is somebody else, or has it elsewhere.
      if (!(failure instanceof Withheld) || !['read-before', 'not-meant'].includes(failure.reason)) throw failure;
      await this.refuse(messageId, request, failure.message);
    }
  };

  private give(message: Parameters<OwnDevice['groups']['distribution']['sendDirectMessageRedelivery']>[3], request: Request) {
    const { conversationId, requesterUserId, requesterDeviceId } = request;
    const { distribution } = this.device.groups;
    return this.exchange(conversationId, (channel) =>
      distribution.sendDirectMessageRedelivery(conversationId, requesterUserId, requesterDeviceId, message, channel),
    );
  }

  /** Why this device can't give the message, now or ever. */
  private async refusalOf(messageId: string, message: MessageWithRelations | undefined, request: Request): Promise<string | undefined> {
    if (!message) return `Redelivery requested for unknown message ${messageId}`;
    // Only its author hands a message to other people.
    if (message.senderId !== this.device.userId && request.requesterUserId !== this.device.userId)
      return `Redelivery requested for message ${messageId} not owned by current user`;
    if (message.conversationId !== request.conversationId)
      return `Redelivery conversation mismatch for ${messageId}: expected ${request.conversationId}, got ${message.conversationId}`;
    if (message.deletedAt) return `Redelivery requested for deleted message ${messageId}`;
    if (message.senderId === this.device.userId && !message.senderDeviceId) return `Nobody knows who has written ${messageId}`;
    return (await this.isOfTheirTime(message, request)) ? undefined : `${messageId} was written before the requester came`;
  }

  /** A redelivery with nothing in it says no, so that the reader needn't wait for it any longer. */
  private async refuse(messageId: string, request: Request, reason = '') {
    log.warn(`[E2E] ${reason}`);
    const { userId: senderId, deviceId: senderDeviceId } = this.device;
    const nothing = { type: 'text' as const, recipients: [], createdAt: clock.iso(), replyToMessageId: null, forwardCount: 0 };
    await this.give({ ...nothing, id: messageId, conversationId: request.conversationId, senderId, senderDeviceId }, request);
  }

  /** Whoever joins a group reads from then on; so does a device that signs in with this account, which may be anybody's. */
  private async isOfTheirTime(message: MessageWithRelations, { requesterUserId, requesterDeviceId }: Request) {
    const { encryption, groups, userId } = this.device;
    const { conversationId } = message;
    if (requesterUserId === userId) {
      const [since, left] = [await encryption.signedInSince(userId, requesterDeviceId), this.leftAt(message)];
      return since !== undefined && left !== undefined && since - SIGN_IN_MS <= left;
    }
    if (!this.device.isItself(userId, message.senderDeviceId) && (await this.isAnswered(message, { requesterUserId, requesterDeviceId })))
      return false;
    const circle = await this.device.circleOf(conversationId);
    return isFriend(requesterUserId, circle) || groups.keyHolders.couldRead(message, requesterUserId);
  }

  /**
   * Whether somebody has written since a message of another device of the person, and so has read it: then it is withheld from whoever has
   * their keys now. What they have written since they began to ask says nothing of that.
   */
  private async isAnswered(message: Message, { requesterUserId, requesterDeviceId }: Omit<Request, 'conversationId'>) {
    const requester = `${requesterUserId} ${requesterDeviceId}`;
    const askedAt = this.askedAt.get(requester) ?? clock.shared();
    this.askedAt.set(requester, askedAt);
    const written = new Date(Math.max(Date.parse(message.createdAt), correctedAt(message) ?? 0)).toISOString();
    const { messages } = this.device;
    return messages.hasWritten(message.conversationId, requesterUserId, written, new Date(askedAt - ASKING_MS).toISOString());
  }

  /**
   * When a message left, or its last correction, as this device knows it by itself. Of others it only knows when they came here, and that for
   * a short time.
   */
  private leftAt({ id, senderId, senderDeviceId, status, statusUpdatedAt, createdAt, ...message }: Message): number | undefined {
    const left = this.device.isItself(senderId, senderDeviceId) ? Date.parse(statusUpdatedAt ?? createdAt) : this.device.arrivedAt(id);
    // An unsent message counts as sent now.
    if (status === 'sending') return clock.now();
    return senderId === this.device.userId ? Math.max(left ?? 0, correctedAt(message) ?? 0) || undefined : left;
  }

  /** Whoever may read the last correction gets the message as it is since then. */
  private async encryptFor(message: MessageWithRelations, userId: string, deviceId: string) {
    const { id, senderId, senderDeviceId } = message;
    const { hands = [], readers } = passageOf(message.metadata);
    // What another device of the person has written, or changed, this one passes on in their name only if it's theirs.
    if (senderId === this.device.userId && !hands.every(await this.device.encryption.trusted.of(senderId)))
      throw new Withheld('not-agreed', senderId);
    const corrected = correctedAt(message);
    const plaintext = {
      ...messageToPlaintext(withoutLocalFiles(message)),
      ...(corrected && { correctedAt: new Date(corrected).toISOString() }),
      ...(senderId !== this.device.userId && { writtenBy: { senderId, senderDeviceId: senderDeviceId ?? undefined } }),
    };
    return this.device.encryption.encryptMessageForDevice(plaintext, userId, deviceId, message.conversationId, id, {
      forceSessionRebuild: true,
      ...(corrected && { writtenAs: idsFrom(corrected) }),
      ...(userId === this.device.userId && { leftAt: this.leftAt(message) ?? 0 }),
      // The device that has written it knows by itself whom it was for.
      ...(!this.device.isItself(senderId, senderDeviceId) && { readers }),
    });
  }
}
