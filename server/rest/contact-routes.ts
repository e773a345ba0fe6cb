import { addContact } from '../accounts/people';
import { now } from '../accounts/sessions';
import { showWhatWasRead } from '../conversations/blocks';
import type { Presence } from '../realtime/presence';
import type { Store } from '../store/store';
import { type Route, route } from './http';
import { optionalId, requiredText, wholeNumber } from './input';
import { asRecord, writable } from './records';
import { badRequest, notFound, Refusal } from './refusal';

/** The rest of a contact is the person's own, and follows their profile. */
const OWN = { status: 'text', custom_nickname: 'text', is_favorite: 'flag', is_blocked: 'flag', last_interaction_at: 'time' } as const;

export function contactRoutes(store: Store, presence: Presence): Route[] {
  const find = (id: string, ownerId: string) => {
    const contact = store.get('SELECT * FROM contacts WHERE id = ? AND owner_user_id = ?', id, ownerId);
    if (!contact) throw notFound('Contact');
    return contact;
  };
  const update = (id: string, body: Record<string, unknown>) => store.update('contacts', id, { ...writable(body, OWN), updated_at: now() });

  return [
    route('GET', '/api/contacts', ({ query, caller }) => {
      const limit = wholeNumber(query.get('limit'), 20, 200);
      const offset = wholeNumber(query.get('offset'), 0);
      const found = store.all(
        'SELECT * FROM contacts WHERE owner_user_id = ? ORDER BY alias LIMIT ? OFFSET ?',
        caller.userId,
        limit + 1,
        offset,
      );
      return { data: found.slice(0, limit).map(asRecord), pagination: { limit, offset, has_more: found.length > limit } };
    }),
    route('POST', '/api/contacts', ({ body, caller }) => {
      const personId = requiredText(body, 'contact_user_id');
      if (personId === caller.userId) throw badRequest("You can't add yourself.");
      const known = store.get<{ id: string; is_blocked: number }>(
        'SELECT id, is_blocked FROM contacts WHERE owner_user_id = ? AND contact_user_id = ?',
        caller.userId,
        personId,
      );
      // Blocked on a device that hadn't heard yet that another one had made this person a contact: a block is never lost.
      if (known && body.is_blocked && !known.is_blocked && known.id !== body.id) {
        update(known.id, { is_blocked: true, status: 'blocked' });
        presence.showTo(personId, caller.userId);
        return asRecord(find(known.id, caller.userId));
      }
      if (known) throw new Refusal(409, 'This person is a contact already.');
      const id = addContact(store, caller.userId, personId, optionalId(body, 'id'));
      if (!id) throw notFound('Person');
      update(id, body);
      // A stranger who is blocked is no contact for that. Clients leave out what is empty.
      if (body.is_blocked && !body.added_at) store.update('contacts', id, { added_at: null });
      const contact = find(id, caller.userId);
      if (contact.is_blocked) presence.showTo(personId, caller.userId);
      else
        for (const group of store.all<{ id: string }>('SELECT id FROM conversations WHERE created_by = ?', personId))
          showWhatWasRead(store, group.id, caller.userId);
      return asRecord(contact);
    }),
    route('PUT', '/api/contacts/:id', ({ params, body, caller }) => {
      const before = find(params.id as string, caller.userId);
      update(params.id as string, body);
      const contact = find(params.id as string, caller.userId);
      if (contact.is_blocked !== before.is_blocked) presence.showTo(contact.contact_user_id as string, caller.userId);
      return asRecord(contact);
    }),
    route('DELETE', '/api/contacts/:id', ({ params, caller }) => {
      const contact = find(params.id as string, caller.userId);
      store.run('DELETE FROM contacts WHERE id = ?', params.id as string);
      if (contact.is_blocked) presence.showTo(contact.contact_user_id as string, caller.userId);
      return { success: true };
    }),
  ];
}
