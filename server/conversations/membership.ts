import { randomUUID } from 'node:crypto';
import { now } from '../accounts/sessions';
import { forbidden, notFound } from '../rest/refusal';
import type { Row, Store } from '../store/store';
import { hasBlocked } from './blocks';
import { dropConversation, isInvited, keepConversation, keepInvitation, takeOverRead } from './kept-conversations';

export type Participant = {
  id: string;
  conversation_id: string;
  user_id: string;
  role_id: string | null;
  last_read_at: string | null;
  status: 'active' | 'pending' | 'left' | 'deleted';
};
export type Conversation = Row & {
  id: string;
  type: string;
  is_encrypted: number;
  auto_delete_messages: number | null;
  direct_participants_key: string | null;
};
export type MembershipChange = { conversation: Conversation; userId: string; byId: string; action: 'added' | 'removed'; epoch: number };

/** Who takes part in which conversation, since when, and as what. */
export class Membership {
  /** hears of every change, once it is stored */
  onChange: (change: MembershipChange) => void = () => {};
  /** hears of every request that was accepted */
  onAccept: (conversationId: string) => void = () => {};

  constructor(private readonly store: Store) {}

  conversation(id: string): Conversation {
    const found = this.store.get<Conversation>('SELECT * FROM conversations WHERE id = ?', id);
    if (!found) throw notFound('Conversation');
    return found;
  }

  participant(conversationId: string, userId: string) {
    return this.store.get<Participant>(
      'SELECT * FROM conversation_participants WHERE conversation_id = ? AND user_id = ?',
      conversationId,
      userId,
    );
  }

  isIn(conversationId: string, userId: string) {
    return this.store.get('SELECT 1 FROM members WHERE conversation_id = ? AND user_id = ?', conversationId, userId) !== undefined;
  }

  /** A conversation that somebody doesn't belong to doesn't exist for them. */
  conversationFor(id: string, userId: string): Conversation {
    if (!this.isIn(id, userId)) throw notFound('Conversation');
    return this.conversation(id);
  }

  memberIds(conversationId: string) {
    return this.store
      .all<{ user_id: string }>('SELECT user_id FROM members WHERE conversation_id = ?', conversationId)
      .map((row) => row.user_id);
  }

  /** Without those who haven't answered a request, or have blocked the other one of a direct conversation. */
  activeIds(conversationId: string) {
    const { direct_participants_key: pair } = this.conversation(conversationId);
    return this.store
      .all<{ user_id: string }>(
        "SELECT user_id FROM conversation_participants WHERE conversation_id = ? AND status = 'active'",
        conversationId,
      )
      .map((row) => row.user_id)
      .filter((userId) => !pair?.split(':').some((otherId) => hasBlocked(this.store, userId, otherId)));
  }

  /** Whether the other one of a direct conversation has blocked somebody. */
  isBlocked({ direct_participants_key: pair }: Conversation, userId: string) {
    return pair?.split(':').some((otherId) => hasBlocked(this.store, otherId, userId)) ?? false;
  }

  /** Whoever has left has been in it. */
  hasBeenIn(conversationId: string, userId: string) {
    return this.store.get('SELECT 1 FROM memberships WHERE conversation_id = ? AND user_id = ?', conversationId, userId) !== undefined;
  }

  role(participant?: Participant): string | undefined {
    if (!participant?.role_id) return undefined;
    return this.store.get<{ name: string }>('SELECT name FROM conversation_roles WHERE id = ?', participant.role_id)?.name;
  }

  isAdmin(conversationId: string, userId: string) {
    return this.isIn(conversationId, userId) && ['Owner', 'Admin'].includes(this.role(this.participant(conversationId, userId)) ?? '');
  }

  epoch(conversationId: string) {
    return this.store.get<{ epoch: number }>('SELECT epoch FROM group_epochs WHERE conversation_id = ?', conversationId)?.epoch ?? 0;
  }

  private moveEpoch(conversationId: string) {
    this.store.run(
      'INSERT INTO group_epochs (conversation_id, epoch) VALUES (?, 1) ON CONFLICT (conversation_id) DO UPDATE SET epoch = epoch + 1',
      conversationId,
    );
    return this.epoch(conversationId);
  }

  newestMessage() {
    return this.store.get<{ newest: number }>('SELECT coalesce(max(number), 0) AS newest FROM conversation_log')?.newest ?? 0;
  }

  /** Gives whether the person is new; somebody who left or was removed can come back. */
  add(
    conversation: Conversation,
    userId: string,
    { role, status = 'active' }: { role?: string; status?: 'active' | 'pending' } = {},
  ): boolean {
    if (this.isIn(conversation.id, userId)) return false;
    this.store.atomically(() => {
      this.writePlace(conversation, userId, status, role);
      dropConversation(this.store, conversation.id, userId);
      this.store.insert('memberships', { conversation_id: conversation.id, user_id: userId, after_number: this.newestMessage() });
    });
    // That of a group is told once its epoch has moved.
    if (conversation.type === 'direct') this.onChange({ conversation, userId, byId: userId, action: 'added', epoch: 0 });
    return true;
  }

  /** The first members of a group. */
  gather(conversation: Conversation, userIds: string[], byId: string) {
    for (const userId of new Set(userIds)) {
      if (userId === byId) continue;
      if (hasBlocked(this.store, userId, byId)) this.propose(conversation, userId);
      else this.add(conversation, userId);
    }
  }

  /** Somebody writes: then it is no request to them any more. */
  accept(conversation: Conversation, userId: string) {
    if (this.add(conversation, userId)) return;
    const place = this.participant(conversation.id, userId);
    if (place?.status !== 'pending' || conversation.type !== 'direct') return;
    this.store.update('conversation_participants', place.id, { status: 'active', updated_at: now() });
    this.onAccept(conversation.id);
  }

  /**
   * The other side of a direct conversation. It comes as a request from whoever isn't among the person's contacts, and not at all from
   * whom they have blocked, nor once they have left it or turned it down: they are back when they write themselves.
   */
  invite(conversation: Conversation, userId: string, byId: string) {
    if (hasBlocked(this.store, userId, byId) || this.participant(conversation.id, userId)?.status === 'left') return;
    const isKnown = this.store.get('SELECT 1 FROM contacts WHERE owner_user_id = ? AND contact_user_id = ?', userId, byId) !== undefined;
    this.add(conversation, userId, { status: isKnown ? 'active' : 'pending' });
  }

  /** Somebody is to come in, but not before an admin agrees. */
  private propose(conversation: Conversation, userId: string) {
    this.writePlace(conversation, userId, 'pending', undefined, null);
  }

  private writePlace(
    conversation: Conversation,
    userId: string,
    status: 'active' | 'pending',
    role?: string,
    joinedAt: string | null = now(),
  ) {
    const known = this.participant(conversation.id, userId);
    const person = this.store.get<{ alias: string; profile_picture: string }>(
      'SELECT alias, profile_picture FROM users WHERE id = ?',
      userId,
    );
    if (!person) throw notFound('Person');
    const place = {
      role_id: role ? this.roleId(conversation.id, role) : null,
      status,
      joined_at: joinedAt,
      is_archived: 0,
      user_alias: person.alias,
      user_avatar: person.profile_picture,
      updated_at: now(),
    };
    if (known) {
      takeOverRead(this.store, conversation.id, userId);
      this.store.update('conversation_participants', known.id, place);
    } else
      this.store.insert('conversation_participants', {
        id: randomUUID(),
        conversation_id: conversation.id,
        user_id: userId,
        created_at: now(),
        ...place,
      });
  }

  /**
   * Adds to a standing group: its epoch moves, and everybody hears of it. Where admins approve new members, those whom others add
   * wait until an admin adds them too. Whoever has blocked the one who adds them waits for somebody else, and hears nothing of it.
   * Whoever left by themselves is asked.
   */
  join(conversation: Conversation, userIds: string[], byId: string) {
    const isProposal = conversation.require_admin_approval === 1 && !this.isAdmin(conversation.id, byId);
    for (const userId of new Set(userIds)) {
      if (this.isIn(conversation.id, userId)) continue;
      if (isProposal || hasBlocked(this.store, userId, byId)) this.propose(conversation, userId);
      else if (this.hasWalkedOut(conversation.id, userId))
        this.store.atomically(() => {
          this.writePlace(conversation, userId, 'pending');
          keepInvitation(this.store, conversation.id, userId);
        });
      else this.enter(conversation, userId, byId);
    }
  }

  private enter(conversation: Conversation, userId: string, byId: string) {
    const epoch = this.store.atomically(() => (this.add(conversation, userId) ? this.moveEpoch(conversation.id) : undefined));
    if (epoch) this.onChange({ conversation, userId, byId, action: 'added', epoch });
  }

  /** Whether somebody left the group by themselves. Whoever was removed did not. */
  private hasWalkedOut(conversationId: string, userId: string) {
    const last = this.store.get<{ type: string; by_user_id: string }>(
      'SELECT type, by_user_id FROM membership_notices WHERE conversation_id = ? AND user_id = ? ORDER BY rowid DESC LIMIT 1',
      conversationId,
      userId,
    );
    return last?.type === 'USER_LEFT' && last.by_user_id === userId;
  }

  /** Gives whether the person was asked back into the group, and so is in it now. */
  comeBack({ id, conversation_id: conversationId, user_id: userId, status }: Participant): boolean {
    if (status !== 'pending' || !isInvited(this.store, id, userId)) return false;
    this.enter(this.conversation(conversationId), userId, userId);
    return true;
  }

  leave(participant: Participant, status: 'left' | 'deleted', byId = participant.user_id) {
    const conversation = this.conversation(participant.conversation_id);
    if (!this.isIn(conversation.id, participant.user_id)) {
      if (participant.status === 'pending') this.store.update('conversation_participants', participant.id, { status, updated_at: now() });
      if (isInvited(this.store, participant.id, participant.user_id)) keepInvitation(this.store, conversation.id, participant.user_id);
      if (status === 'deleted') dropConversation(this.store, conversation.id, participant.user_id);
      return;
    }
    const epoch = this.store.atomically(() => {
      const isOwner = this.role(participant) === 'Owner';
      this.store.update('conversation_participants', participant.id, { status, role_id: null, updated_at: now() });
      if (isOwner) this.nameOwner(conversation.id);
      this.store.run(
        'UPDATE memberships SET up_to_number = ? WHERE conversation_id = ? AND user_id = ? AND up_to_number IS NULL',
        this.newestMessage(),
        conversation.id,
        participant.user_id,
      );
      // A declined request leaves no readable copy behind.
      if (status === 'left' && participant.status === 'active') keepConversation(this.store, conversation.id, participant.user_id);
      return conversation.type === 'direct' ? 0 : this.moveEpoch(conversation.id);
    });
    this.onChange({ conversation, userId: participant.user_id, byId, action: 'removed', epoch });
  }

  /** Who owns the group once its owner leaves; nothing for anybody else. */
  heirOf(conversationId: string, userId: string) {
    const own = this.participant(conversationId, userId);
    return (own && this.role(own) === 'Owner' && this.nextOwner(conversationId, userId)?.user_id) || null;
  }

  /** Of those who have a device the admin who has been there longest, or else the member: nobody else could look after the group. */
  private nextOwner(conversationId: string, leaverId = '') {
    return this.store.get<{ id: string; user_id: string }>(
      `SELECT place.id, place.user_id FROM conversation_participants AS place LEFT JOIN conversation_roles AS role ON role.id = place.role_id
       WHERE place.conversation_id = ? AND place.status = 'active' AND place.user_id <> ?
       ORDER BY EXISTS (SELECT 1 FROM sessions WHERE sessions.user_id = place.user_id) DESC,
         role.name = 'Admin' DESC, place.joined_at, place.rowid LIMIT 1`,
      conversationId,
      leaverId,
    );
  }

  /** A group isn't left without an owner. */
  private nameOwner(conversationId: string) {
    const heir = this.nextOwner(conversationId);
    if (heir) this.store.update('conversation_participants', heir.id, { role_id: this.roleId(conversationId, 'Owner'), updated_at: now() });
  }

  startEpoch(conversationId: string) {
    this.moveEpoch(conversationId);
  }

  roleId(conversationId: string, name: string) {
    const role = this.store.get<{ id: string }>(
      'SELECT id FROM conversation_roles WHERE conversation_id = ? AND name = ?',
      conversationId,
      name,
    );
    if (!role) throw forbidden(`There is no role "${name}" here.`);
    return role.id;
  }
}
