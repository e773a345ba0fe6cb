import { randomUUID } from 'node:crypto';
import { now } from '../accounts/sessions';
import type { Connections } from '../realtime/connections';
import type { Store } from '../store/store';
import type { Membership, MembershipChange } from './membership';

type Notice = {
  id: string;
  conversation_id: string;
  type: string;
  user_id: string;
  name: string;
  by_user_id: string;
  by_name: string;
  created_at: string;
};

const SELECT = `SELECT notice.*, person.alias AS name, by.alias AS by_name FROM membership_notices AS notice
  JOIN users AS person ON person.id = notice.user_id JOIN users AS by ON by.id = notice.by_user_id`;

/** The lines between the messages that say who reads along: who came, who left, and by whom. */
export class Notices {
  constructor(
    private readonly store: Store,
    private readonly membership: Membership,
    private readonly connections: Connections,
  ) {}

  write({ conversation, userId, byId, action }: MembershipChange) {
    if (conversation.type === 'direct') return;
    const id = randomUUID();
    this.store.insert('membership_notices', {
      id,
      conversation_id: conversation.id,
      type: action === 'added' ? 'USER_JOINED' : 'USER_LEFT',
      user_id: userId,
      by_user_id: byId,
      after_number: this.membership.newestMessage(),
      created_at: now(),
    });
    const notice = this.store.get<Notice>(`${SELECT} WHERE notice.id = ?`, id);
    if (notice) tellMembers(this.membership, this.connections, conversation.id, recordOf(notice));
  }

  /** Those of the person's time in the group, the newest first. */
  list(conversationId: string, userId: string) {
    const found = this.store.all<Notice>(
      `${SELECT} WHERE notice.conversation_id = ?1 AND EXISTS (
         SELECT 1 FROM memberships AS place WHERE place.conversation_id = ?1 AND place.user_id = ?2
         AND notice.after_number >= place.after_number AND notice.after_number <= coalesce(place.up_to_number, notice.after_number))
       ORDER BY notice.created_at DESC LIMIT 200`,
      conversationId,
      userId,
    );
    return found.map(recordOf);
  }
}

const recordOf = (notice: Notice) => ({
  ...silent(notice.conversation_id, notice.type),
  notificationId: notice.id,
  senderID: notice.user_id,
  senderName: notice.name,
  byID: notice.by_user_id,
  byName: notice.by_name,
  createdAt: Date.parse(notice.created_at) / 1000,
});

/** What every line between the messages has in common. */
export const silent = (conversationID: string, notificationType: string) => ({
  notificationType,
  notificationLevel: 'SILENT',
  conversationID,
  isRead: true,
  isViewed: true,
});

export function tellMembers(membership: Membership, connections: Connections, conversationId: string, notice: object) {
  for (const memberId of membership.memberIds(conversationId))
    for (const inbox of connections.channels(memberId, `inbox:${memberId}`)) inbox.push('notification:msg', notice);
}
