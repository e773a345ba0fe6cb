import { randomUUID } from 'node:crypto';
import { now } from '../accounts/sessions';
import type { Channel } from '../realtime/channel';
import type { Connections } from '../realtime/connections';
import { Payload } from '../realtime/frames';
import { presenceTopic } from '../realtime/mailbox';
import type { Store } from '../store/store';
import type { ConversationLog, Entry } from './log';
import { messageText } from './log';

const BATCH = 50;

/**
 * Who is reading what. Clients also join a conversation for a single exchange of keys and leave it at once;
 * somebody who only does that reads nothing, so a conversation counts as open after a moment.
 */
export class Reading {
  private readonly waiting = new Map<Channel, NodeJS.Timeout>();
  private readonly opened = new WeakSet<Channel>();

  constructor(
    private readonly store: Store,
    private readonly log: ConversationLog,
    private readonly connections: Connections,
    private readonly openAfterMs: number,
  ) {}

  isOpen(channel: Channel) {
    return this.opened.has(channel);
  }

  /** An exchange of keys puts the moment off. */
  expect(channel: Channel) {
    if (this.isOpen(channel)) return;
    clearTimeout(this.waiting.get(channel));
    this.waiting.set(
      channel,
      setTimeout(() => this.open(channel), this.openAfterMs),
    );
  }

  private open(channel: Channel) {
    this.waiting.delete(channel);
    this.opened.add(channel);
    const { userId } = channel.caller;
    const unread = this.log.unread(userId, channel.id);
    for (let from = 0; from < unread.length; from += BATCH) {
      const texts = unread.slice(from, from + BATCH).map((entry) => messageText(entry, userId));
      channel.push('new:unread_messages', Payload.written(`{"messages":[${texts.join(',')}],"isFirstBatch":${from === 0}}`));
    }
    this.read(userId, unread);
  }

  /** Tells the senders, and everybody over the sync stream. */
  read(userId: string, entries: Entry[]) {
    if (!entries.length) return;
    const userName = this.store.get<{ alias: string }>('SELECT alias FROM users WHERE id = ?', userId)?.alias ?? '';
    const readAt = now();
    const fresh = this.store.atomically(() =>
      entries.filter(
        (entry) =>
          this.store.run(
            `INSERT INTO message_read_receipts (id, message_id, user_id, user_name, read_at, conversation_id)
             SELECT ?1, ?2, ?3, ?4, ?5, ?6 WHERE NOT EXISTS (SELECT 1 FROM message_read_receipts WHERE message_id = ?2 AND user_id = ?3)`,
            randomUUID(),
            entry.message_id,
            userId,
            userName,
            readAt,
            entry.conversation_id,
          ) > 0,
      ),
    );
    for (const { message_id: messageId, sender_id: senderId, conversation_id: conversationId } of fresh)
      for (const channel of this.connections.channels(senderId, presenceTopic(senderId)))
        channel.push('read_receipt', { conversationId, messageId, userId, userName, readAt });
  }

  /** What came up to now counts as read from the next visit on. */
  close(channel: Channel) {
    clearTimeout(this.waiting.get(channel));
    this.waiting.delete(channel);
    if (!this.opened.delete(channel)) return;
    const { userId } = channel.caller;
    this.store.atomically(() => {
      this.log.setRead(userId, channel.id);
      this.store.run(
        'UPDATE conversation_participants SET last_read_at = ?, updated_at = ? WHERE conversation_id = ? AND user_id = ?',
        now(),
        now(),
        channel.id,
        userId,
      );
    });
  }
}
