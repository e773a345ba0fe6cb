import { randomUUID } from 'node:crypto';
import { now } from '../accounts/sessions';
import { type Channel, Refused } from '../realtime/channel';
import type { Connections } from '../realtime/connections';
import { Payload } from '../realtime/frames';
import { presenceTopic } from '../realtime/mailbox';
import { textList } from '../rest/input';
import type { Store } from '../store/store';
import { hidesFrom } from './blocks';
import type { ConversationLog, Entry } from './log';
import { messageText } from './log';

const BATCH = 50;

type Reader = { userId: string; userName: string; readAt: string };

/** Whoever hasn't answered a request looks at it unseen. */
export const isRequest = (store: Store, conversationId: string, userId: string) =>
  store.get(
    "SELECT 1 FROM conversation_participants WHERE conversation_id = ? AND user_id = ? AND status = 'pending'",
    conversationId,
    userId,
  ) !== undefined;

/**
 * Who is reading what. Clients also join a conversation to send, to hand out keys and to repair sessions, so joining says nothing:
 * whoever has it on the screen says so, and says which messages they have seen.
 */
export class Reading {
  private readonly opened = new WeakSet<Channel>();

  constructor(
    private readonly store: Store,
    private readonly log: ConversationLog,
    private readonly connections: Connections,
  ) {}

  isOpen(channel: Channel) {
    return this.opened.has(channel);
  }

  open(channel: Channel) {
    this.opened.add(channel);
    const { userId } = channel.caller;
    const unread = this.log.unread(userId, channel.id);
    for (let from = 0; from < unread.length; from += BATCH) {
      const texts = unread.slice(from, from + BATCH).map((entry) => messageText(entry, userId));
      channel.push('new:unread_messages', Payload.written(`{"messages":[${texts.join(',')}],"isFirstBatch":${from === 0}}`));
    }
  }

  /** The person has seen the message, and all before it but those that their device couldn't open. */
  read(channel: Channel, messageId: unknown, except: unknown) {
    const { userId } = channel.caller;
    const last = this.log.message(String(messageId));
    if (last?.conversation_id !== channel.id) throw new Refused('NOT_FOUND', 'There is no such message here.');
    if (isRequest(this.store, channel.id, userId)) return;
    const unopened = new Set(textList(except));
    const unread = this.log.unread(userId, channel.id, last.number);
    const read = unread.filter((entry) => !unopened.has(String(entry.message_id)));
    if (!unread.length) return;
    const left = unread.filter((entry) => !read.includes(entry));
    this.log.setRead(userId, channel.id, last.number, read, left);
    this.tell(userId, read);
    this.keep(userId, channel.id, this.log.readUntil(userId, channel.id));
  }

  /** Tells the senders, and everybody over the sync stream. */
  private tell(userId: string, entries: Entry[]) {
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
    for (const entry of fresh) this.tellAuthor(entry, { userId, userName, readAt });
  }

  tellAuthor({ message_id: messageId, sender_id: senderId, conversation_id: conversationId }: Entry, reader: Reader) {
    if (hidesFrom(this.store, conversationId, reader.userId, senderId)) return;
    for (const channel of this.connections.channels(senderId, presenceTopic(senderId)))
      channel.push('read_receipt', { conversationId, messageId, ...reader });
  }

  close(channel: Channel) {
    if (!this.opened.delete(channel)) return;
    const { userId } = channel.caller;
    // What was on its way when they left is still unread.
    const readUntil = this.log.unread(userId, channel.id).length ? this.log.readUntil(userId, channel.id) : now();
    this.keep(userId, channel.id, readUntil);
  }

  /** All devices of the person learn how far they have read. */
  private keep(userId: string, conversationId: string, until: string | null) {
    this.store.run(
      `UPDATE conversation_participants SET last_read_at = ?1, updated_at = ?2
       WHERE conversation_id = ?3 AND user_id = ?4 AND coalesce(last_read_at, '') < ?1`,
      until,
      now(),
      conversationId,
      userId,
    );
  }
}
