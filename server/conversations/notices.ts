import { randomUUID } from 'node:crypto';
import { now } from '../accounts/sessions';
import type { Connections } from '../realtime/connections';
import type { Store } from '../store/store';
import { type Entry, inTheirTime } from './log';
import type { Membership, MembershipChange } from './membership';
import type { ConversationServices } from './services';

type Notice = {
  id: string;
  conversation_id: string;
  type: string;
  user_id: string;
  name: string;
  by_user_id: string;
  by_name: string;
  message_id: string | null;
  seconds: number | null;
  created_at: string;
};

const SELECT = `SELECT notice.id, notice.conversation_id, notice.type, notice.user_id, person.alias AS name, notice.by_user_id,
    by.alias AS by_name, NULL AS message_id, notice.seconds, notice.created_at FROM membership_notices AS notice
  JOIN users AS person ON person.id = notice.user_id JOIN users AS by ON by.id = notice.by_user_id`;

/** Pins stand in the log already. */
const PINS = `SELECT 'pin:' || entry.number, entry.conversation_id,
    CASE entry.payload ->> 'action' WHEN 'pin' THEN 'MESSAGE_PINNED' ELSE 'MESSAGE_UNPINNED' END, entry.sender_id, person.alias AS name,
    entry.sender_id, person.alias, entry.payload ->> 'messageId', NULL, entry.received_at AS created_at
  FROM conversation_log AS entry JOIN users AS person ON person.id = entry.sender_id
  WHERE entry.kind = 'update' AND entry.payload ->> 'action' IN ('pin', 'unpin') AND entry.only_device_id IS NULL`;

/** The lines between the messages: who came, who left, and by whom, who has pinned what, and who lets messages delete themselves. */
export class Notices {
  constructor(
    private readonly store: Store,
    private readonly membership: Membership,
    private readonly connections: Connections,
  ) {}

  write({ conversation, userId, byId, action }: MembershipChange) {
    if (conversation.type !== 'direct') this.add(conversation.id, { type: action === 'added' ? 'USER_JOINED' : 'USER_LEFT', userId, byId });
  }

  /** Words are lost by it: everybody is to know who wanted that. */
  writeTimer(conversationId: string, userId: string, seconds: number | null) {
    this.add(conversationId, { type: 'TIMER_SET', userId, byId: userId, seconds });
  }

  private add(conversationId: string, notice: { type: string; userId: string; byId: string; seconds?: number | null }) {
    const id = randomUUID();
    this.store.insert('membership_notices', {
      id,
      conversation_id: conversationId,
      type: notice.type,
      user_id: notice.userId,
      by_user_id: notice.byId,
      seconds: notice.seconds ?? null,
      after_number: this.membership.newestMessage(),
      created_at: now(),
    });
    const stored = this.store.get<Notice>(`${SELECT} WHERE notice.id = ?`, id);
    // Whoever was removed may be looking at the conversation.
    if (stored) tell(this.connections, [...this.membership.memberIds(conversationId), notice.userId], recordOf(stored));
  }

  /** Those of the person's time in the group, the newest first. For whoever is out the last one says so. */
  list(conversationId: string, userId: string) {
    const found = this.store.all<Notice>(
      `${SELECT} WHERE notice.conversation_id = ?1 AND EXISTS (
         SELECT 1 FROM memberships AS place WHERE place.conversation_id = ?1 AND place.user_id = ?2
         AND notice.after_number >= place.after_number AND notice.after_number <= coalesce(place.up_to_number, notice.after_number))
       AND notice.rowid <= coalesce((
         SELECT max(own.rowid) FROM membership_notices AS own JOIN conversation_participants AS place USING (conversation_id, user_id)
         WHERE own.conversation_id = ?1 AND own.user_id = ?2 AND place.status IN ('left', 'pending')), notice.rowid)
       UNION ALL ${PINS} AND entry.conversation_id = ?1 AND ${inTheirTime('?2')}
       AND coalesce(entry.only_user_id, ?2) = ?2
       ORDER BY created_at DESC LIMIT 200`,
      conversationId,
      userId,
    );
    // Whoever cleared the conversation has put these away as well.
    const isGone = ({ id }: Notice) =>
      this.store.get('SELECT 1 FROM notification_marks WHERE user_id = ? AND notification_id = ? AND is_deleted', userId, id);
    return found.filter((notice) => !isGone(notice)).map(recordOf);
  }
}

/** Everybody who is here sees at once what the others find in the list later. */
export function announcePin(
  { store, membership, connections }: Pick<ConversationServices, 'store' | 'membership' | 'connections'>,
  pin: Entry,
) {
  const notice = store.get<Notice>(`${SELECT} WHERE FALSE UNION ALL ${PINS} AND entry.number = ?`, pin.number);
  if (notice) tell(connections, membership.memberIds(pin.conversation_id), recordOf(notice));
}

const recordOf = (notice: Notice) => ({
  ...silent(notice.conversation_id, notice.type),
  notificationId: notice.id,
  senderID: notice.user_id,
  senderName: notice.name,
  byID: notice.by_user_id,
  byName: notice.by_name,
  ...(notice.message_id && { messageID: notice.message_id }),
  ...(notice.seconds && { seconds: String(notice.seconds) }),
  createdAt: Date.parse(notice.created_at) / 1000,
});

/** What every line between the messages has in common. */
const silent = (conversationID: string, notificationType: string) => ({
  notificationType,
  notificationLevel: 'SILENT',
  conversationID,
  isRead: true,
  isViewed: true,
});

function tell(connections: Connections, people: string[], notice: object) {
  for (const userId of new Set(people))
    for (const inbox of connections.channels(userId, `inbox:${userId}`)) inbox.push('notification:msg', notice);
}
