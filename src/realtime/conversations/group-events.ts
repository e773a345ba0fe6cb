import { isUnanswered } from '@/api/requests/unanswered';
import { E2EError, getE2EErrorCode } from '@/crypto/e2e-error';
import type { ReceivedDistributionResult } from '@/crypto/groups/sender-key-distribution';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { registerKeys } from '@/crypto/keys/register-keys';
import { isGroupConversationType } from '@/data/conversations/group-conversation';
import { ContactRepository } from '@/data/people/contact-repository';
import type { OwnDevice } from '@/device/own-device';
import { type Topic, withConversationChannel } from '@/line/topic-registry';
import { clock } from '@/platform/basics/clock';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import { singleFlight } from '@/platform/basics/single-flight';
import { workQueue } from '@/platform/basics/work-queue';
import { claim } from '@/platform/tabs/claim';
import type { Incoming } from '../incoming/incoming';
import { textOf, textsOf } from '../incoming/payload-shapes';

const REFRESH_PAUSE_MS = 30_000;
/** so long the tabs of a browser may take to hear of the same change */
const TOGETHER_MS = 5000;

type Change = { conversationId: string; participantUserId: string; action: string };

/** Keeps the keys of groups in step with their members, and opens what waited for a key. */
export class GroupEvents {
  /** The keys go out to one change of the members after the other. */
  private readonly inTurn = workQueue();
  private readonly receiving = new Set<Promise<void>>();
  private readonly leaving = new Map<string, Promise<void>>();
  private refreshedAt = 0;
  private readonly contacts: ContactRepository;

  constructor(
    private readonly device: OwnDevice,
    private readonly incoming: Incoming,
  ) {
    this.contacts = new ContactRepository(device.instance.db, device.instance.powerSync);
  }

  follow(topic: Topic) {
    topic.on('group_membership_changed', (payload) =>
      this.membershipChanged(payload).catch((failure) => log.error('[E2E] Failed to handle group_membership_changed:', failure)),
    );
    topic.on('sender_key_received', (payload) => this.keyReceived(payload));
  }

  private async membershipChanged(payload: unknown) {
    const change = textsOf(payload, 'conversationId', 'participantUserId', 'action');
    if (!isRecord(payload) || !change || !['added', 'removed'].includes(change.action)) return;
    const { conversationId } = change;
    if (change.action === 'added') void this.incoming.missing.askBack();
    if (change.participantUserId === this.device.userId) {
      if (change.action === 'removed') await this.forget(conversationId);
      return;
    }
    const conversation = await this.device.conversations.getConversation(conversationId);
    const isEncrypted = payload.isEncrypted ?? conversation?.isEncrypted;
    const type = conversation?.type ?? textOf(payload, 'conversationType');
    if (isEncrypted === true && isGroupConversationType(type))
      await this.inTurn(conversationId, () => this.othersChanged(change, payload.groupEpoch));
  }

  /** Forgets a group's keys once everything from before is opened. Keys that come later are from the time after a return. */
  private async forget(conversationId: string) {
    const { groups, pendingGroupMessages } = this.device;
    const forgotten = Promise.all(this.receiving).then(() =>
      this.incoming.after(conversationId, async () => {
        // The event may be a repetition, and the person a member again by now. The server tells the epoch to members alone.
        if (await groups.cipher.fetchGroupEpoch(conversationId).then(() => true, isUnanswered)) return;
        await groups.membership.handleLeftGroup(conversationId);
        await pendingGroupMessages.deleteForConversation(conversationId);
      }),
    );
    this.leaving.set(conversationId, forgotten);
    await forgotten.finally(() => this.leaving.get(conversationId) === forgotten && this.leaving.delete(conversationId));
  }

  private async othersChanged({ conversationId, participantUserId, action }: Change, told: unknown) {
    const { userId, deviceId, socket, groups } = this.device;
    const { cipher, membership } = groups;
    const connected = socket();
    // A device that never wrote here has no key to hand over or to replace.
    if (!connected || !(await cipher.hasSenderKey(conversationId, userId, deviceId))) return;
    const change = JSON.stringify([conversationId, participantUserId, action, told]);
    if (!(await claim(`${deviceId}:members:${change}`, TOGETHER_MS))) return;
    // Only the server's own answer says which epoch it is: a number in an event could make everybody's keys worthless.
    const epoch = await cipher.fetchGroupEpoch(conversationId);
    // A key at once would tell whoever is blocked that this phone is on. What is written next brings it along.
    if (await this.contacts.hasBlockedIn(userId, conversationId)) return;
    await withConversationChannel(connected, conversationId, async ({ channel }) => {
      if (action === 'added') return membership.handleMemberAdded(conversationId, participantUserId, epoch, channel);
      const { failed } = await membership.handleMemberRemoved(conversationId, participantUserId, epoch, channel);
      if (failed.length) log.warn(`[E2E] Sender key redistribution had ${failed.length} failures for conversation ${conversationId}`);
    });
  }

  private keyReceived(payload: unknown) {
    const target = textsOf(payload, 'targetDeviceId')?.targetDeviceId;
    if (!isRecord(payload) || (target && target !== this.device.deviceId)) return;
    const received = this.takeKey(payload).catch((failure) => log.error('[E2E] Failed to request sender key resend:', failure));
    this.receiving.add(received);
    return received.finally(() => this.receiving.delete(received));
  }

  private async takeKey(payload: Record<string, unknown>) {
    const leaving = this.leaving.get(textOf(payload, 'conversationId') ?? '');
    if (leaving) await leaving.catch(() => {});
    try {
      const sender = await this.device.groups.receiver.processReceivedDistribution(payload);
      if (!sender) return;
      const { conversationId, senderUserId, senderDeviceId } = sender;
      await this.learnHolders(sender).catch((failure) => log.warn('[E2E] Who reads another device’s messages is unknown:', failure));
      await this.incoming.replayPendingGroupMessages(conversationId, senderUserId, senderDeviceId, this.device.shown.showArrivals);
    } catch (failure) {
      log.error('[E2E] Failed to process sender_key_received:', failure);
      if (getE2EErrorCode(failure) === 'SENDER_KEY_DISTRIBUTION_DECRYPT_FAILED') await this.askAgain(payload, failure);
    }
  }

  /** Another device of the person may be silent when others ask for something: this one answers in its place. */
  private async learnHolders({ conversationId, senderUserId, senderDeviceId, holders, identity = '' }: ReceivedDistributionResult) {
    const { userId, encryption, groups } = this.device;
    if (senderUserId !== userId || !holders || !(await encryption.trusted.of(userId))(identity)) return;
    if ((await this.device.circleOf(conversationId))?.isGroup) await groups.keyHolders.learn(conversationId, senderDeviceId, holders);
  }

  private async askAgain(payload: Record<string, unknown>, failure: unknown) {
    const distribution = isRecord(payload.message) ? payload.message : payload;
    const sender = textsOf(distribution, 'conversationId', 'senderUserId', 'senderDeviceId');
    if (!sender) return;
    const attempts = failure instanceof E2EError && Array.isArray(failure.details?.attempts) ? failure.details.attempts : [];
    const kinds = [textOf(distribution, 'messageType'), ...attempts.map((attempt) => attempt.messageType)];
    const { isBlocked } = (await this.contacts.getContactByUserId(this.device.userId, sender.senderUserId)) ?? {};
    // A first message names one of this device's published keys: perhaps the server hands out ones that are gone. Everybody sees them being
    // renewed, so nobody who is blocked can have that done.
    if (kinds.includes('prekey') && !isBlocked)
      await this.refreshLocalPreKeyBundle().catch((reason) => log.error('[E2E] Failed to refresh local prekey bundle:', reason));
    await this.incoming.missing.noteKey(sender.conversationId, sender.senderUserId, sender.senderDeviceId);
  }

  private refreshLocalPreKeyBundle = singleFlight(async () => {
    if (clock.now() - this.refreshedAt < REFRESH_PAUSE_MS) return;
    await registerKeys(new KeyGenerationService(this.device.instance.db), this.device.deviceId);
    this.refreshedAt = clock.now();
    log.warn('[E2E] Refreshed local prekey bundle after sender-key decrypt failure');
  });
}
