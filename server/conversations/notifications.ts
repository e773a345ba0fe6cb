import type { Store, Value } from '../store/store';
import { IN_THEIR_TIME } from './log';
import type { Notices } from './notices';

type Found = {
  id: string;
  message_id: string;
  conversation_id: string;
  sender_id: string;
  sender_name: string;
  sender_avatar: string;
  name: string | null;
  avatar: string | null;
  conversation_type: string;
  message_type: string | null;
  at: string;
  is_read: number;
  is_viewed: number;
};

/**
 * ?1 is whose they are. A message counts as unread by the same rule as in clients: it is dated later than what the person has read, and
 * somebody else wrote it.
 */
const FOUND = `SELECT * FROM (
  SELECT entry.number, entry.message_id, entry.message_id || ':notification' AS id, entry.conversation_id, entry.sender_id,
    sender.alias AS sender_name, sender.profile_picture AS sender_avatar, conversation.name, conversation.avatar,
    conversation.type AS conversation_type, entry.payload ->> 'type' AS message_type, entry.payload ->> 'createdAt' AS at,
    coalesce(mark.is_read, entry.payload ->> 'createdAt' <= coalesce(place.last_read_at, place.joined_at, '')
      OR entry.number <= coalesce(seen.number, 0)) AS is_read,
    coalesce(mark.is_viewed, 0) AS is_viewed
  FROM conversation_log AS entry
  JOIN conversation_participants AS place ON place.conversation_id = entry.conversation_id AND place.user_id = ?1
  JOIN conversations AS conversation ON conversation.id = entry.conversation_id
  JOIN users AS sender ON sender.id = entry.sender_id
  LEFT JOIN read_positions AS seen ON seen.user_id = ?1 AND seen.conversation_id = entry.conversation_id
  LEFT JOIN notification_marks AS mark ON mark.user_id = ?1 AND mark.notification_id = entry.message_id || ':notification'
  WHERE entry.message_id IS NOT NULL AND entry.deleted_at IS NULL AND entry.sender_id <> ?1 AND ${IN_THEIR_TIME}
  AND coalesce(mark.is_deleted, 0) = 0)`;

/** What it says is for its readers alone: the server can't quote it. */
const recordOf = (userID: string, found: Found) => ({
  _id: found.id,
  userID,
  conversationID: found.conversation_id,
  senderID: found.sender_id,
  messageID: found.message_id,
  senderName: found.sender_name,
  senderAvatar: found.sender_avatar,
  conversationName: found.name ?? found.sender_name,
  conversationAvatar: found.avatar ?? found.sender_avatar,
  isGroupChat: found.conversation_type !== 'direct',
  messageType: found.message_type,
  messageTimestamp: Math.floor(Date.parse(found.at) / 1000),
  createdAt: Math.floor(Date.parse(found.at) / 1000),
  notificationType: 'NEW_MESSAGE',
  notificationLevel: 'IN_APP',
  isRead: Boolean(found.is_read),
  isViewed: Boolean(found.is_read || found.is_viewed),
});

export type Mark = 'is_read' | 'is_viewed' | 'is_deleted';

/** What has happened to somebody in their conversations. All answers are about the person who asks. */
export class Notifications {
  constructor(
    private readonly store: Store,
    private readonly notices: Notices,
  ) {}

  private find(userId: string, rest: string, ...values: Value[]) {
    return this.store.all<Found>(`${FOUND} ${rest}`, userId, ...values).map((found) => recordOf(userId, found));
  }

  one(userId: string, id: string) {
    return this.find(userId, 'WHERE message_id = ?2', id.replace(/:notification$/, ''))[0];
  }

  page(userId: string, limit: number, skipped: number) {
    return this.find(userId, 'ORDER BY number DESC LIMIT ?2 OFFSET ?3', limit, skipped);
  }

  count(userId: string) {
    return this.store.get<{ count: number }>(`SELECT count(*) AS count FROM (${FOUND})`, userId)?.count ?? 0;
  }

  unread(userId: string, limit: number) {
    return this.find(userId, 'WHERE NOT is_read ORDER BY number DESC LIMIT ?2', limit);
  }

  unreadIn(userId: string, conversationId: string) {
    return this.find(userId, 'WHERE conversation_id = ?2 AND NOT is_read ORDER BY number DESC', conversationId);
  }

  /** Those from before the given second. */
  before(userId: string, conversationId: string, limit: number, second = Number.MAX_SAFE_INTEGER) {
    const until = new Date(Math.min(second, 253_402_300_799) * 1000).toISOString();
    return this.find(userId, 'WHERE conversation_id = ?2 AND at < ?3 ORDER BY number DESC LIMIT ?4', conversationId, until, limit);
  }

  /** The lines between the messages, which count nowhere. */
  silent(userID: string, conversationId: string, after = 0, before = Number.MAX_SAFE_INTEGER) {
    return this.notices
      .list(conversationId, userID)
      .filter(({ createdAt }) => createdAt > after && createdAt < before)
      .map((notice) => ({ ...notice, _id: notice.notificationId, userID, messageTimestamp: Math.floor(notice.createdAt) }));
  }

  /** Gives how many of them there are. */
  mark(userId: string, ids: string[], mark: Mark, value: boolean) {
    return this.store.atomically(() => ids.filter((id) => this.one(userId, id) && this.set(userId, id, mark, value)).length);
  }

  clear(userId: string, conversationId: string) {
    const known = [...this.before(userId, conversationId, -1), ...this.silent(userId, conversationId)];
    this.store.atomically(() => {
      for (const { _id } of known) this.set(userId, _id, 'is_deleted', true);
    });
    return known.length;
  }

  private set(userId: string, id: string, mark: Mark, value: boolean) {
    return this.store.run(
      `INSERT INTO notification_marks (user_id, notification_id, ${mark}) VALUES (?, ?, ?)
       ON CONFLICT (user_id, notification_id) DO UPDATE SET ${mark} = excluded.${mark}`,
      userId,
      id,
      Number(value),
    );
  }
}
