import type { Channel } from '../realtime/channel';
import type { Connections } from '../realtime/connections';
import { presenceTopic } from '../realtime/mailbox';
import type { Store } from '../store/store';
import type { Delivery } from './delivery';
import type { Membership, MembershipChange } from './membership';

type Change = Omit<MembershipChange, 'byId'>;

/** Tells devices who came to a group and who left, once the group's epoch has moved. */
export class MembershipNews {
  private readonly timers = new Set<NodeJS.Timeout>();

  constructor(
    private readonly store: Store,
    private readonly membership: Membership,
    private readonly connections: Connections,
    private readonly delivery: Delivery,
  ) {}

  tell(change: Change) {
    const { conversation, userId, action } = change;
    if (action === 'removed')
      for (const channel of this.connections.channels(userId, `conversation:${conversation.id}`)) channel.close(true);
    if (conversation.type === 'direct') return;
    for (const memberId of this.membership.memberIds(conversation.id))
      for (const channel of this.connections.channels(memberId, presenceTopic(memberId)))
        channel.push('group_membership_changed', news(change));
    if (action === 'removed')
      for (const { caller, channels } of this.connections.of(userId)) {
        const own = channels.get(`device_sync:${caller.deviceId}`);
        if (own) this.sayFarewell(own, change);
      }
  }

  /**
   * Somebody's own removal makes their device forget the group's keys, so it may first open what was sent in their time. That also is why it isn't
   * kept for a device that leaves meanwhile: said again at its return, it would come before what was sent after the person's own return.
   */
  private sayFarewell(channel: Channel, change: Change) {
    const { userId } = channel.caller;
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      const { channels } = channel.connection;
      if (channels.get(channel.topic) !== channel || this.membership.isIn(change.conversation.id, userId)) return;
      channels.get(presenceTopic(userId))?.push('group_membership_changed', news(change));
    }, this.delivery.busyFor(channel));
    this.timers.add(timer);
  }

  /** The device hears of every group that its person left or was removed from since it was last here. */
  catchUp(channel: Channel, position: number) {
    const { userId } = channel.caller;
    const left = this.store.all<{ conversation_id: string }>(
      `SELECT conversation_id FROM memberships AS place WHERE user_id = ?1 AND up_to_number >= ?2
       AND NOT EXISTS (SELECT 1 FROM memberships WHERE user_id = ?1 AND conversation_id = place.conversation_id AND up_to_number IS NULL)
       GROUP BY conversation_id`,
      userId,
      position,
    );
    for (const { conversation_id: id } of left) {
      const conversation = this.membership.conversation(id);
      if (conversation.type !== 'direct')
        this.sayFarewell(channel, { conversation, userId, action: 'removed', epoch: this.membership.epoch(id) });
    }
  }

  close() {
    for (const timer of this.timers) clearTimeout(timer);
  }
}

const news = ({ conversation, userId, action, epoch }: Change) => ({
  conversationId: conversation.id,
  action,
  participantUserId: userId,
  conversationType: conversation.type,
  isEncrypted: conversation.is_encrypted === 1,
  groupEpoch: epoch,
});
