/*
 * Creates direct and group conversations in the store and builds the records in which a viewer
 * gets them. Both ways of creating run as one atomic step: the conversation row is written first,
 * then looked up through the membership, which puts the people in. What a viewer gets back is
 * joined from the participant, role and contact rows, with each participant passed through
 * participantSeenBy for that viewer.
 */
import { randomUUID } from 'node:crypto';
import { now } from '../accounts/sessions';
import { asRecord } from '../rest/records';
import { notFound } from '../rest/refusal';
import type { Row, Store } from '../store/store';
import type { Conversation, Membership } from './membership';
import { participantSeenBy } from './participant-seen-by';

const ROLES = [
  { name: 'Owner', priority: 100 },
  { name: 'Admin', priority: 50 },
];

/**
 * Two people have one direct conversation: asking for a second gives the first. If the other one has deleted it,
 * it comes back to them with the next message, not before.
 */
export function openDirect(store: Store, membership: Membership, ownId: string, otherId: string): string {
  // Sorted, so that both people arrive at the same key: 'b' asking for 'a' and 'a' asking for 'b'
  // both give 'a:b'.
  const key = [ownId, otherId].sort().join(':');
  return store.atomically(() => {
    const known = store.get<{ id: string }>('SELECT id FROM conversations WHERE direct_participants_key = ?', key);
    const id = known?.id ?? randomUUID();
    if (!known)
      store.insert('conversations', {
        id,
        type: 'direct',
        created_by: ownId,
        is_private: 1,
        direct_participants_key: key,
        created_at: now(),
        updated_at: now(),
      });
    const conversation = membership.conversation(id);
    // What is a request to them stays one: a link may have led them here.
    membership.add(conversation, ownId);
    // Only a new conversation invites the other one. Opening a known one again touches the
    // caller's place alone.
    if (!known) membership.invite(conversation, otherId, ownId);
    return id;
  });
}

/**
 * The settings are written as columns of the conversation row. Without an id the group gets a
 * random one.
 */
export type NewGroup = { id?: string; type: string; settings: Row };

/** Every group is encrypted from its first message on. */
export function createGroup(store: Store, membership: Membership, ownerId: string, memberIds: string[], group: NewGroup): string {
  return store.atomically(() => {
    const id = group.id ?? randomUUID();
    // The settings are spread first, so that the fields after them win: an id or created_by among
    // them changes nothing.
    store.insert('conversations', {
      ...group.settings,
      id,
      type: group.type,
      created_by: ownerId,
      is_encrypted: 1,
      encryption_enabled_at: now(),
      created_at: now(),
      updated_at: now(),
    });
    // The roles must be stored before the owner is added below under the name 'Owner'. Plain
    // members have no row here, and their conversation_role is null in the record.
    for (const role of ROLES)
      store.insert('conversation_roles', {
        id: randomUUID(),
        conversation_id: id,
        ...role,
        is_system_role: 1,
        created_at: now(),
        updated_at: now(),
      });
    const conversation = membership.conversation(id);
    membership.add(conversation, ownerId, { role: 'Owner' });
    membership.gather(conversation, memberIds, ownerId);
    // Comes last, when the owner and the first members have been added.
    membership.startEpoch(id);
    return id;
  });
}

/** A conversation with its people, as one of them sees it: contacts are the viewer's own. */
export function conversationRecord(store: Store, conversation: Conversation, viewerId: string) {
  // The order of rowid keeps people in the order in which their rows were inserted.
  const participants = store.all('SELECT * FROM conversation_participants WHERE conversation_id = ? ORDER BY rowid', conversation.id);
  const roles = store.all('SELECT * FROM conversation_roles WHERE conversation_id = ?', conversation.id);
  return {
    ...asRecord(conversation),
    participants: participants.map((participant) => {
      // A role_id that matches none of this conversation's roles ends as null, not as an error.
      const role = roles.find((candidate) => candidate.id === participant.role_id);
      const contact = store.get(
        'SELECT * FROM contacts WHERE owner_user_id = ? AND contact_user_id = ?',
        viewerId,
        participant.user_id as string,
      );
      return {
        ...asRecord(participantSeenBy(store, viewerId, participant)),
        contact: contact ? asRecord(contact) : null,
        conversation_role: role ? asRecord(role) : null,
      };
    }),
    last_message: null,
  };
}

/**
 * Gives one participant without the contact and role that conversationRecord adds. An unknown id
 * and a place in a conversation that the viewer isn't in get the same refusal.
 */
export function participantRecord(store: Store, membership: Membership, id: string, userId: string) {
  const participant = store.get<Row & { conversation_id: string }>('SELECT * FROM conversation_participants WHERE id = ?', id);
  if (!participant || !membership.isIn(participant.conversation_id, userId)) throw notFound('Participant');
  return asRecord(participantSeenBy(store, userId, participant));
}
