/*
 * Creates accounts and puts people into each other's contact lists. Both functions write to the
 * store directly and return the id of the row; a caller who needs several of them to succeed
 * together wraps them in a transaction, as the demo people do.
 */
import { randomUUID } from 'node:crypto';
import type { Store } from '../store/store';
import { now } from './sessions';

/**
 * A row as SELECT * returns it, hence the names of the columns.
 */
export type User = {
  id: string;
  email: string | null;
  password_hash: string | null;
  alias: string;
  first_name: string;
  last_name: string;
  phone: string;
  profile_picture: string;
  date_of_birth: number | null;
  gender: string;
  access_role: string;
  chat_status: string;
  is_online: number;
  online_at: string | null;
  last_seen_at: string | null;
  created_at: string;
  updated_at: string;
};

export type NewAccount = {
  email: string | null;
  passwordHash: string | null;
  alias: string;
  firstName: string;
  lastName: string;
  /**
   * Without a role the account becomes a plain user.
   */
  role?: string;
};

export function createAccount(store: Store, account: NewAccount) {
  const id = randomUUID();
  store.insert('users', {
    id,
    email: account.email,
    password_hash: account.passwordHash,
    alias: account.alias,
    first_name: account.firstName,
    last_name: account.lastName,
    access_role: account.role ?? 'user',
    created_at: now(),
    updated_at: now(),
  });
  return id;
}

/** A contact row carries a copy of the person's public fields, and for those with an account the e-mail address. Somebody who is in the list already stays as they are. */
export function addContact(store: Store, ownerId: string, personId: string, id: string = randomUUID()) {
  const known = store.get<{ id: string }>('SELECT id FROM contacts WHERE owner_user_id = ? AND contact_user_id = ?', ownerId, personId);
  // The id of the existing row comes back, which differs from an id that the caller passed in.
  if (known) return known.id;
  const person = store.get<User>('SELECT * FROM users WHERE id = ?', personId);
  if (!person) return undefined;
  // This asks about the owner of the list, not the person added: a guest sees nobody's e-mail
  // address.
  const isGuest = store.get("SELECT 1 FROM users WHERE id = ? AND access_role = 'guest'", ownerId) !== undefined;
  store.insert('contacts', {
    id,
    owner_user_id: ownerId,
    contact_user_id: personId,
    added_at: now(),
    alias: person.alias,
    first_name: person.first_name,
    last_name: person.last_name,
    avatar_url: person.profile_picture,
    email: isGuest ? null : person.email,
    access_role: person.access_role,
    created_at: now(),
    updated_at: now(),
  });
  return id;
}
