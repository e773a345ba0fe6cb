import { now } from '../accounts/sessions';
import type { Channel } from '../realtime/channel';
import type { Connections } from '../realtime/connections';
import { Payload } from '../realtime/frames';
import { presenceTopic } from '../realtime/mailbox';
import { Trail } from '../realtime/trail';
import type { Caller } from '../rest/http';
import type { Store } from '../store/store';
import { hidesFrom } from './blocks';
import type { ConversationLog, Entry, Position } from './log';
import { messageText } from './log';
import type { Membership } from './membership';
import { notificationId } from './notification-id';
import { isRequest, type Reading } from './reading';

const TIDY_EVERY = 100;

/** Brings what happens in conversations to every device: at once where it can, at the device's next visit otherwise. */
export class Delivery {
  private readonly trails = new WeakMap<Channel, Trail>();

  constructor(
    private readonly store: Store,
    private readonly log: ConversationLog,
    private readonly membership: Membership,
    private readonly connections: Connections,
    private readonly reading: Reading,
    private readonly storedAfterMs: number,
  ) {}

  send(entry: Entry) {
    const people = entry.only_user_id ? [entry.only_user_id] : this.membership.memberIds(entry.conversation_id);
    const toOthers = formsOf(entry, '');
    for (const userId of people) {
      const forms = userId === entry.sender_id ? formsOf(entry, userId) : toOthers;
      for (const connection of this.connections.of(userId)) {
        const { deviceId } = connection.caller;
        const isSender = userId === entry.sender_id && deviceId === entry.sender_device_id;
        if (isSender || (entry.only_device_id && entry.only_device_id !== deviceId)) continue;
        const own = connection.channels.get(`device_sync:${deviceId}`);
        const conversation = connection.channels.get(`conversation:${entry.conversation_id}`);
        const isOpen = conversation !== undefined && this.reading.isOpen(conversation);
        if (conversation && (isOpen || !own)) conversation.push(forms.openEvent, forms.payload);
        else own?.push(forms.event, forms.payload);
        if (own) this.note(own, entry.number);
        if (!entry.message_id || userId === entry.sender_id) continue;
        connection.channels.get(`inbox:${userId}`)?.push('notification:msg', notification(entry, isOpen));
        if (own || conversation) this.delivered(entry, userId);
      }
    }
  }

  /** Somebody is back in a conversation. */
  welcomeBack(conversationId: string, userId: string) {
    for (const change of this.log.repeatMissed(conversationId, userId)) this.send(change);
  }

  private delivered(entry: Entry, userId: string) {
    const deliveredAt = now();
    if (entry.delivered_at || isRequest(this.store, entry.conversation_id, userId)) return;
    if (hidesFrom(this.store, entry.conversation_id, userId, entry.sender_id) || !this.log.markDelivered(entry, deliveredAt)) return;
    entry.delivered_at = deliveredAt;
    const receipt = Payload.of({ conversationId: entry.conversation_id, messageId: entry.message_id, deliveredAt });
    for (const channel of this.connections.channels(entry.sender_id, presenceTopic(entry.sender_id)))
      channel.push('delivery_receipt', receipt);
  }

  private note(channel: Channel, number: number) {
    const trail = this.trails.get(channel);
    trail?.add(number);
    if (trail && trail.length % TIDY_EVERY === 0) this.savePosition(channel, trail);
  }

  private savePosition({ caller }: Channel, trail: Trail) {
    this.store.run(
      `INSERT INTO device_positions (user_id, device_id, number) VALUES (?, ?, ?)
       ON CONFLICT (user_id, device_id) DO UPDATE SET number = max(number, excluded.number)`,
      caller.userId,
      caller.deviceId,
      trail.storedUpTo(this.log.newest()),
    );
  }

  /**
   * Somebody signs in. Their device gets what happens from now on, a known one also what it has missed. It may have nothing of what was
   * before, even without a sign-out that was heard of here: so what its person hasn't read comes once more, and what has become of the rest.
   */
  begin = (userId: string, deviceId: string) => {
    this.store.run(
      `INSERT INTO device_positions (user_id, device_id, number, unread_up_to) VALUES (?, ?, 0, ?)
       ON CONFLICT (user_id, device_id) DO UPDATE SET number = 0, unread_up_to = max(number, unread_up_to)`,
      userId,
      deviceId,
      this.log.newest(),
    );
    this.log.repeatChanges(userId, deviceId);
  };

  /** Whoever signs out removes what they had, and its keys: it would come back unreadable. */
  forget({ userId, deviceId }: Caller) {
    this.store.run('UPDATE device_positions SET number = ? WHERE user_id = ? AND device_id = ?', this.log.newest(), userId, deviceId);
  }

  private position(userId: string, deviceId: string) {
    const sql = 'SELECT number, unread_up_to AS unreadUpTo FROM device_positions WHERE user_id = ? AND device_id = ?';
    return this.store.get<Position>(sql, userId, deviceId) ?? { number: 0, unreadUpTo: 0 };
  }

  /** A device is back and gets what it missed. Gives how far it had got. */
  open(channel: Channel) {
    const { userId, deviceId } = channel.caller;
    const position = this.position(userId, deviceId);
    this.trails.set(channel, new Trail(this.storedAfterMs));
    for (const entry of this.log.missedBy(userId, deviceId, position)) {
      const { event, payload } = formsOf(entry, userId);
      channel.push(event, payload);
      this.note(channel, entry.number);
      if (entry.message_id && userId !== entry.sender_id) this.delivered(entry, userId);
    }
    return Math.max(position.number, position.unreadUpTo);
  }

  busyFor(channel: Channel) {
    return this.trails.get(channel)?.busyFor ?? 0;
  }

  close(channel: Channel) {
    const trail = this.trails.get(channel);
    if (trail) this.savePosition(channel, trail);
  }
}

/** The event on the device's own topic and on the open conversation's, with the payload that both share. */
const formsOf = (entry: Entry, readerId: string) =>
  entry.kind === 'update'
    ? { event: 'message:update', openEvent: 'message:update', payload: Payload.written(entry.payload) }
    : {
        event: 'device_sync_realtime',
        openEvent: 'new:local_message',
        payload: Payload.written(`{"message":${messageText(entry, readerId)}}`),
      };

const notification = (entry: Entry, isOpen: boolean) => ({
  notificationId: notificationId(String(entry.message_id)),
  conversationId: entry.conversation_id,
  id: entry.message_id,
  senderId: entry.sender_id,
  notificationLevel: 'IN_APP',
  isRead: isOpen,
  isViewed: isOpen,
  createdAt: entry.received_at,
});
