/*
 * Reacts to two events on a topic. A change of members leads either to handing out sender keys for
 * the current epoch or, when this person was removed, to clearing what the device holds for the
 * group. A received sender key is processed, and then the messages stored as pending for that
 * sender are replayed. If the key can't be decrypted, the device may renew its own published keys
 * and then asks the sender for the key again.
 */
import { registerKeys } from '@/crypto/device-keys';
import { E2EError, getE2EErrorCode } from '@/crypto/e2e-error';
import { KeyGenerationService } from '@/crypto/key-generation';
import { clock } from '@/platform/clock';
import { log } from '@/platform/log';
import { singleFlight } from '@/platform/single-flight';
import { workQueue } from '@/platform/work-queue';
import { isRecord } from './clean-incoming';
import type { ConversationEvents } from './conversation-events';
import type { Incoming } from './incoming';
import type { GroupServices, OwnDevice } from './own-device';
import { textOf, textsOf } from './payload-shapes';
import { conversationTopic, type Topic, withTopic } from './topic-registry';

const REFRESH_PAUSE_MS = 30_000;
const GROUPS = ['group', 'channel', 'broadcast'];

type Change = { conversationId: string; participantUserId: string; action: string };

/** Keeps the keys of groups in step with their members, and opens what waited for a key. */
export class GroupEvents {
  /** The keys go out to one change of the members after the other. */
  private readonly inTurn = workQueue();
  private refreshedAt = 0;

  constructor(
    private readonly device: OwnDevice,
    private readonly incoming: Incoming,
    private readonly conversations: ConversationEvents,
  ) {}

  /**
   * A device without group services registers no handlers, so the methods below can take the
   * services as given.
   */
  follow(topic: Topic) {
    const { groups } = this.device;
    if (!groups) return;
    topic.on('group_membership_changed', (payload) =>
      this.membershipChanged(payload, groups).catch((failure) => log.error('[E2E] Failed to handle group_membership_changed:', failure)),
    );
    topic.on('sender_key_received', (payload) => this.keyReceived(payload, groups));
  }

  private async membershipChanged(payload: unknown, groups: GroupServices) {
    const change = textsOf(payload, 'conversationId', 'participantUserId', 'action');
    if (!isRecord(payload) || !change || !['added', 'removed'].includes(change.action)) return;
    const conversation = await this.device.conversations.getConversation(change.conversationId);
    // The event's own isEncrypted wins and the stored conversation fills in when it is null or
    // absent; for the type it is the other way round. An unknown conversation therefore passes
    // only if the event itself says true and names one of GROUPS.
    const isEncrypted = payload.isEncrypted ?? conversation?.isEncrypted;
    const type = conversation?.type ?? textOf(payload, 'conversationType') ?? '';
    if (isEncrypted !== true || !GROUPS.includes(type)) return;
    // Changes of one conversation queue under its id, so a removal that follows an addition finds
    // the epoch and keys of the addition already dealt with.
    if (change.participantUserId !== this.device.userId)
      return this.inTurn(change.conversationId, () => this.othersChanged(change, groups));
    // This person's own removal clears the group; their own addition needs nothing here.
    if (change.action === 'removed') await this.incoming.after(change.conversationId, () => this.forget(change.conversationId, groups));
  }

  private async forget(conversationId: string, { membership }: GroupServices) {
    await membership.handleLeftGroup(conversationId);
    await this.device.pendingGroupMessages.deleteForConversation(conversationId);
  }

  /**
   * An addition goes on only if this device has a sender key of its own in the conversation; a
   * removal goes on regardless.
   */
  private async othersChanged({ conversationId, participantUserId, action }: Change, { cipher, membership }: GroupServices) {
    const { userId, deviceId, socket } = this.device;
    const connected = socket();
    if (!connected) return;
    const isAdded = action === 'added';
    // Whoever never wrote here has no key to hand over.
    if (isAdded && !(await cipher.hasSenderKey(conversationId, userId, deviceId))) return;
    // Only the server's own answer says which epoch it is: a number in an event could make everybody's keys worthless.
    const epoch = await cipher.fetchGroupEpoch(conversationId);
    // The epoch is stored before any key goes out, so that the local state and the handed-out keys
    // speak of the same one.
    await cipher.setGroupEpoch(conversationId, epoch);
    const deliver = isAdded ? membership.handleMemberAdded : membership.handleMemberRemoved;
    // The handler was picked off membership as a bare function, so call gives it back its this.
    // Failed deliveries are counted and logged, and don't throw.
    const result = await withTopic(connected, conversationTopic(conversationId), ({ channel }) =>
      deliver.call(membership, conversationId, participantUserId, epoch, channel),
    );
    const failed = isRecord(result) && Array.isArray(result.failed) ? result.failed.length : 0;
    if (failed) log.warn(`[E2E] Sender key redistribution had ${failed} failures for conversation ${conversationId}`);
  }

  private async keyReceived(payload: unknown, { receiver }: GroupServices) {
    const target = textsOf(payload, 'targetDeviceId')?.targetDeviceId;
    // A key addressed to another device is dropped; one that names no target is tried here.
    if (!isRecord(payload) || (target && target !== this.device.deviceId)) return;
    try {
      const sender = await receiver.processReceivedDistribution(payload);
      if (sender?.conversationId) await this.replay(sender.conversationId, sender.senderUserId, sender.senderDeviceId);
    } catch (failure) {
      log.error('[E2E] Failed to process sender_key_received:', failure);
      // Only this code leads to a new request. Other failures, including those of the replay
      // above, end with the log entry.
      if (getE2EErrorCode(failure) === 'SENDER_KEY_DISTRIBUTION_DECRYPT_FAILED') await this.askAgain(payload, failure);
    }
  }

  private async replay(conversationId: string, senderUserId: string, senderDeviceId: string) {
    const { pendingGroupMessages } = this.device;
    const pending = await pendingGroupMessages.listForSender(conversationId, senderUserId, senderDeviceId);
    // Pending rows are deleted by the ids that replay gives back, and only once it has resolved:
    // if it throws, they stay for the next key from this sender.
    if (pending.length)
      await pendingGroupMessages.deleteByIds(await this.incoming.replay(pending, conversationId, this.conversations.arrived));
  }

  private async askAgain(payload: Record<string, unknown>, failure: unknown) {
    // The distribution may lie in the payload's message field or be the payload itself.
    const distribution = isRecord(payload.message) ? payload.message : payload;
    const sender = textsOf(distribution, 'conversationId', 'senderUserId', 'senderDeviceId');
    if (!sender) return;
    const attempts = failure instanceof E2EError && Array.isArray(failure.details?.attempts) ? failure.details.attempts : [];
    const kinds = [textOf(distribution, 'messageType'), ...attempts.map((attempt) => attempt.messageType)];
    // A first message names one of this device's published keys: perhaps the server hands out ones that are gone.
    if (kinds.includes('prekey'))
      await this.refreshKeys().catch((reason) => log.error('[E2E] Failed to refresh local prekey bundle:', reason));
    // Sent after the refresh has settled, so renewed keys are registered before the sender is
    // asked. A failed refresh is caught above and doesn't hold the request back.
    await this.incoming.requests.senderKey(sender.conversationId, sender.senderUserId, sender.senderDeviceId);
  }

  private refreshKeys = singleFlight(async () => {
    // After a refresh at 100,000 ms, a call at 120,000 returns at once and one at 130,000 goes
    // through. The time is set only after registration succeeds, so a failed attempt can be
    // repeated without the pause.
    if (clock.now() - this.refreshedAt < REFRESH_PAUSE_MS) return;
    await registerKeys(new KeyGenerationService(this.device.instance.db), this.device.deviceId);
    this.refreshedAt = clock.now();
    log.warn('[E2E] Refreshed local prekey bundle after sender-key decrypt failure');
  });
}
