import assert from 'node:assert/strict';
import { now } from '../accounts/sessions';
import type { Input } from '../rest/input';
import type { Store } from '../store/store';

export type Entry = {
  number: number;
  message_id: string | null;
  conversation_id: string;
  sender_id: string;
  sender_device_id: string;
  kind: 'message' | 'update';
  payload: string;
  only_user_id: string | null;
  only_device_id: string | null;
  received_at: string;
  delivered_at: string | null;
  deleted_at: string | null;
  pinned_at: string | null;
  expires_at: string | null;
};

export type NewEntry = {
  kind: Entry['kind'];
  conversationId: string;
  senderId: string;
  senderDeviceId: string;
  payload: Input;
  messageId?: string;
  onlyUserId?: string;
  onlyDeviceId?: string;
  expiresAt?: string;
};

/** Whether somebody belonged to the conversation when an entry was written. */
export const inTheirTime = (userId: string) => `EXISTS (
  SELECT 1 FROM memberships AS place WHERE place.conversation_id = entry.conversation_id AND place.user_id = ${userId}
  AND entry.number > place.after_number AND entry.number <= coalesce(place.up_to_number, entry.number))`;
export const IN_THEIR_TIME = inTheirTime('?1');

/** A correction without its encrypted text, which was never for whoever is told of it: they ask for that. */
const UNSEALED = `CASE WHEN payload ->> 'action' = 'edit' AND payload ->> 'content' IS NULL
  THEN json_set(json_remove(payload, '$.groupCiphertext'), '$.encryptionVersion', 1, '$.recipients', json('[]')) ELSE payload END`;

/** How far a device has got. Up to the second number it gets only what its person hasn't read. */
export type Position = { number: number; unreadUpTo: number };
const CHATS = 'SELECT DISTINCT conversation_id AS id FROM memberships WHERE user_id = ?';

/** so many numbers of the log */
const TOLD_AT_ONCE = 10_000;

/** What happened in conversations, in order. */
export class ConversationLog {
  constructor(private readonly store: Store) {}

  newest() {
    return this.store.get<{ newest: number | null }>('SELECT max(number) AS newest FROM conversation_log')?.newest ?? 0;
  }

  message(id: string) {
    return this.store.get<Entry>('SELECT * FROM conversation_log WHERE message_id = ?', id);
  }

  /** when the conversation's last message was written, by its date */
  private lastDate(conversationId: string): string {
    const sql = `SELECT payload ->> 'createdAt' AS at FROM conversation_log
      WHERE conversation_id = ? AND message_id IS NOT NULL ORDER BY number DESC LIMIT 1`;
    return this.store.get<{ at: string | null }>(sql, conversationId)?.at ?? '';
  }

  append(entry: NewEntry): Entry {
    // Devices sort by date, and read from where they stopped: one that is out of order would be passed over.
    if (entry.messageId)
      assert(String(entry.payload.createdAt) > this.lastDate(entry.conversationId), 'Messages are dated as they arrive.');
    return this.store.get<Entry>(
      `INSERT INTO conversation_log
         (kind, message_id, conversation_id, sender_id, sender_device_id, payload, only_user_id, only_device_id, received_at, expires_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING *`,
      entry.kind,
      entry.messageId ?? null,
      entry.conversationId,
      entry.senderId,
      entry.senderDeviceId,
      JSON.stringify(entry.payload),
      entry.onlyUserId ?? null,
      entry.onlyDeviceId ?? null,
      now(),
      entry.expiresAt ?? null,
    ) as Entry;
  }

  nextExpiry() {
    const sql = 'SELECT min(expires_at) AS due FROM conversation_log WHERE expires_at IS NOT NULL AND deleted_at IS NULL';
    return this.store.get<{ due: string | null }>(sql)?.due;
  }

  expired(at: string) {
    const sql = 'SELECT * FROM conversation_log WHERE expires_at <= ? AND deleted_at IS NULL ORDER BY number';
    return this.store.all<Entry & { message_id: string }>(sql, at);
  }

  /** Everybody who may hold something that was sent since the given entry, also those who have left meanwhile. */
  readersOf(conversationId: string, since: number) {
    const sql = 'SELECT DISTINCT user_id FROM memberships WHERE conversation_id = ?1 AND coalesce(up_to_number, ?2) >= ?2';
    return this.store.all<{ user_id: string }>(sql, conversationId, since).map((row) => row.user_id);
  }

  /** Lists show the newest message that is left. */
  showNewest(conversationId: string) {
    this.store.run(
      `UPDATE conversations SET last_message_id = (SELECT message_id FROM conversation_log
       WHERE conversation_id = ?1 AND message_id IS NOT NULL AND deleted_at IS NULL ORDER BY number DESC LIMIT 1) WHERE id = ?1`,
      conversationId,
    );
  }

  /**
   * Messages are dated in the order in which they arrive here, since clocks differ and some messages are long under way. The writer's own
   * date stands while nothing has happened after it: no other message, and nobody who looked and would take this one for read.
   */
  dateFor(conversationId: string, senderId: string, claim: unknown): string {
    const sql = `SELECT max(max(coalesce(last_read_at, ''), coalesce(joined_at, ''))) AS at
      FROM conversation_participants WHERE conversation_id = ? AND user_id <> ?`;
    const seen = this.store.get<{ at: string | null }>(sql, conversationId, senderId)?.at;
    const after = Math.max(Date.parse(this.lastDate(conversationId)) || 0, Date.parse(seen ?? '') || 0);
    const claimed = typeof claim === 'string' ? Date.parse(claim) : Number.NaN;
    const stands = claimed > after && claimed <= Date.now();
    return new Date(stands ? claimed : Math.max(Date.now(), after + 1)).toISOString();
  }

  /** Nothing of a message that was deleted for everyone stays here but its place: no later version either, and no copy for one device. */
  forget(messageIds: string[]) {
    const ids = JSON.stringify(messageIds);
    this.store.atomically(() => {
      this.store.run(
        `WITH gone AS (SELECT number, conversation_id FROM conversation_log WHERE message_id IN (SELECT value FROM json_each(?1)))
         DELETE FROM conversation_log WHERE conversation_id IN (SELECT conversation_id FROM gone) AND number > (SELECT min(number) FROM gone)
         AND message_id IS NULL AND CASE WHEN kind = 'message' THEN payload ->> 'id' WHEN payload ->> 'action' = 'edit'
         THEN payload ->> 'messageId' END IN (SELECT value FROM json_each(?1))`,
        ids,
      );
      this.store.run(
        `UPDATE conversation_log SET deleted_at = ?2, payload = json_object('createdAt', payload ->> 'createdAt')
         WHERE message_id IN (SELECT value FROM json_each(?1))`,
        ids,
        now(),
      );
    });
  }

  /**
   * Whoever signs in may get messages from an old copy. So their device hears which of them are gone, for everyone or for themselves, were corrected
   * or pinned, as it would have at the time. The encrypted text of a correction was never for this device: it asks for that once the message is there.
   * Only its writer left a copy for themselves.
   */
  repeatChanges(userId: string, deviceId: string) {
    this.store.run("DELETE FROM conversation_log WHERE kind = 'update' AND only_user_id = ? AND only_device_id = ?", userId, deviceId);
    const into =
      'INSERT INTO conversation_log (kind, conversation_id, sender_id, sender_device_id, payload, only_user_id, only_device_id, received_at)';
    this.store.run(
      `${into}
       SELECT 'update', conversation_id, sender_id, '', json_object('action', 'delete', 'isDeletedForAll', json('true'),
         'messageIds', json_group_array(message_id), 'deletedAt', max(deleted_at),
         'conversationId', conversation_id, 'senderId', sender_id, 'senderDeviceId', ''), ?1, ?2, ?3
       FROM conversation_log AS entry WHERE entry.deleted_at IS NOT NULL AND ${IN_THEIR_TIME}
       GROUP BY conversation_id, sender_id, number / ?4`,
      userId,
      deviceId,
      now(),
      TOLD_AT_ONCE,
    );
    // What has deleted itself is among the above.
    this.store.run(
      `${into}
       SELECT 'update', conversation_id, sender_id, sender_device_id, payload, ?1, ?2, ?3 FROM conversation_log
       WHERE kind = 'update' AND only_user_id = ?1 AND only_device_id IS NULL AND sender_device_id <> ''
         AND payload ->> 'action' = 'delete' AND NOT payload ->> 'isDeletedForAll' ORDER BY number`,
      userId,
      deviceId,
      now(),
    );
    this.store.run(
      `${into}
       SELECT 'update', conversation_id, sender_id, sender_device_id, ${UNSEALED}, ?1, ?2, ?3
       FROM (SELECT *, max(number) FROM conversation_log AS entry
         WHERE entry.kind = 'update' AND entry.payload ->> 'action' = 'edit' AND entry.only_device_id IS NULL AND ${IN_THEIR_TIME}
         GROUP BY entry.payload ->> 'messageId')
       ORDER BY number`,
      userId,
      deviceId,
      now(),
    );
    this.store.run(
      `${into}
       SELECT 'update', conversation_id, sender_id, sender_device_id, payload, ?1, ?2, ?3
       FROM (SELECT *, max(number) FROM conversation_log AS entry
         WHERE entry.kind = 'update' AND entry.payload ->> 'action' IN ('pin', 'unpin') AND entry.only_device_id IS NULL
         AND coalesce(entry.only_user_id, ?1) = ?1 AND ${IN_THEIR_TIME} GROUP BY entry.payload ->> 'messageId')
       ORDER BY number`,
      userId,
      deviceId,
      now(),
    );
  }

  setPinned(messageId: string, pinnedAt: string | null) {
    this.store.run('UPDATE conversation_log SET pinned_at = ? WHERE message_id = ?', pinnedAt, messageId);
  }

  /** For somebody who is back: the last word on each pin, and on each text, that was changed while they were out, of messages that they have. */
  repeatMissed(conversationId: string, userId: string): Entry[] {
    const missed = this.store.all<Entry>(
      `SELECT entry.*, ${UNSEALED.replaceAll('payload', 'entry.payload')} AS payload FROM conversation_log AS entry WHERE entry.number IN (
         SELECT max(number) FROM conversation_log
         WHERE conversation_id = ?2 AND kind = 'update' AND payload ->> 'action' IN ('pin', 'unpin', 'edit') AND only_user_id IS NULL
         GROUP BY payload ->> 'messageId', payload ->> 'action' = 'edit')
       AND NOT ${IN_THEIR_TIME} AND entry.payload ->> 'messageId' IN (
         SELECT message_id FROM conversation_log AS entry WHERE conversation_id = ?2 AND deleted_at IS NULL AND ${IN_THEIR_TIME})
       ORDER BY entry.number`,
      userId,
      conversationId,
    );
    return missed.map(({ kind, sender_id: senderId, sender_device_id: senderDeviceId, payload }) =>
      this.append({ kind, conversationId, senderId, senderDeviceId, payload: JSON.parse(payload), onlyUserId: userId }),
    );
  }

  /** True for the first device of somebody else that has the message. */
  markDelivered(entry: Entry, at: string) {
    return this.store.run('UPDATE conversation_log SET delivered_at = ? WHERE number = ? AND delivered_at IS NULL', at, entry.number) > 0;
  }

  /**
   * What a device has missed since it was last here. What is for one person alone reaches them also after they left. Its own pins are among
   * it: without them the last word would be one of somebody else's that is only being repeated.
   */
  missedBy(userId: string, deviceId: string, { number, unreadUpTo }: Position) {
    const chats = number < unreadUpTo ? this.store.all<{ id: string }>(CHATS, userId) : [];
    const unread = chats.flatMap(({ id }) => this.unread(userId, id, unreadUpTo)).filter((entry) => entry.number > number);
    const missed = this.store.all<Entry>(
      `SELECT entry.* FROM conversation_log AS entry
       WHERE entry.conversation_id IN (SELECT conversation_id FROM memberships WHERE user_id = ?1)
       AND entry.number > ?3 AND entry.deleted_at IS NULL AND (entry.only_user_id = ?1 OR ${IN_THEIR_TIME})
       AND coalesce(entry.only_user_id, ?1) = ?1 AND coalesce(entry.only_device_id, ?2) = ?2
       AND (entry.sender_id <> ?1 OR entry.sender_device_id <> ?2 OR entry.only_device_id = ?2
         OR (entry.kind = 'update' AND entry.payload ->> 'action' IN ('pin', 'unpin'))) ORDER BY entry.number`,
      userId,
      deviceId,
      Math.max(number, unreadUpTo),
    );
    return [...unread.sort((one, other) => one.number - other.number), ...missed];
  }

  /** The messages of others that a person hasn't read yet, up to the given number. */
  unread(userId: string, conversationId: string, upTo = Number.MAX_SAFE_INTEGER) {
    return this.store.all<Entry>(
      `SELECT entry.* FROM conversation_log AS entry WHERE entry.conversation_id = ?2 AND entry.message_id IS NOT NULL
       AND entry.number IN (SELECT number FROM passed_over WHERE user_id = ?1 UNION ALL SELECT number FROM conversation_log
         WHERE conversation_id = ?2 AND number > coalesce((SELECT number FROM read_positions WHERE user_id = ?1 AND conversation_id = ?2), 0))
       AND entry.number <= ?3 AND entry.sender_id <> ?1 AND entry.deleted_at IS NULL AND ${IN_THEIR_TIME} ORDER BY entry.number`,
      userId,
      conversationId,
      upTo,
    );
  }

  /** The person has read these, and all others up to the last one but those that they couldn't open. */
  setRead(userId: string, conversationId: string, last: number, read: Entry[], unopened: Entry[]) {
    this.store.atomically(() => {
      this.store.run(
        `INSERT INTO read_positions (user_id, conversation_id, number) VALUES (?, ?, ?)
         ON CONFLICT (user_id, conversation_id) DO UPDATE SET number = max(number, excluded.number)`,
        userId,
        conversationId,
        last,
      );
      for (const { number } of read) this.store.run('DELETE FROM passed_over WHERE user_id = ? AND number = ?', userId, number);
      for (const { number } of unopened)
        this.store.run('INSERT INTO passed_over (user_id, number) VALUES (?, ?) ON CONFLICT DO NOTHING', userId, number);
    });
  }

  /** The date of the last message that a person has read. */
  readUntil(userId: string, conversationId: string): string | null {
    const row = this.store.get<{ at: string }>(
      `SELECT payload ->> 'createdAt' AS at FROM conversation_log WHERE conversation_id = ?2 AND message_id IS NOT NULL
       AND number <= (SELECT number FROM read_positions WHERE user_id = ?1 AND conversation_id = ?2) ORDER BY number DESC LIMIT 1`,
      userId,
      conversationId,
    );
    return row?.at ?? null;
  }

  /** Older messages, newest first, or the replies to one of them alone. `before` is the cursor of the page before. */
  page(conversationId: string, userId: string, limit: number, before: number, repliedId: string | null = null) {
    const found = this.store.all<Entry>(
      `SELECT entry.* FROM conversation_log AS entry WHERE entry.conversation_id = ?2 AND entry.number < ?3
       AND entry.message_id IS NOT NULL AND entry.deleted_at IS NULL AND ${IN_THEIR_TIME}
       AND (?5 IS NULL OR entry.payload ->> 'replyToMessageId' = ?5) ORDER BY entry.number DESC LIMIT ?4`,
      userId,
      conversationId,
      before || Number.MAX_SAFE_INTEGER,
      limit + 1,
      repliedId,
    );
    const page = found.slice(0, limit);
    return {
      messages: page.map((entry) => JSON.parse(messageText(entry, userId))),
      has_more: found.length > limit,
      cursor: page.length ? String(page.at(-1)?.number) : null,
    };
  }
}

/** A message as one of its readers gets it: to the sender's other devices it is sent, to everybody else delivered. */
export const messageText = (entry: Entry, readerId: string) =>
  `${entry.payload.slice(0, -1)},"status":"${entry.sender_id === readerId ? 'sent' : 'delivered'}"}`;
