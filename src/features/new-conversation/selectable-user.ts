/*
 * Brings contacts and search hits into one shape, so that the picker can list and select them
 * alike. Both go through `person`, which fills missing texts with empty strings. `toSections` then
 * removes doubles, sorts by name and groups under first letters.
 */
import type { UserSearchHit } from '@/api/requests/user-search';
import { firstSign, shortName } from '@/chat/people-names';
import { fullName } from '@/data/people/full-name';
import type { Contact } from '@/data/schema/people';
import { clock } from '@/platform/basics/clock';
import { compareNames } from '@/platform/basics/compare-names';

/** Somebody who can be picked for a conversation. Missing texts are empty. */
export type SelectableUser = {
  id: string;
  alias: string;
  firstName: string;
  lastName: string;
  email: string;
  avatar: string;
  status: 'offline';
  lastSeen: Date;
  createdAt: Date;
  updatedAt: Date;
};

type Texts = { [name in 'alias' | 'firstName' | 'lastName' | 'email' | 'avatar']?: string | null };

function person(id: string, { alias, firstName, lastName, email, avatar }: Texts): SelectableUser {
  // Neither source is asked for dates: all three fields get the moment of conversion, and the
  // status is fixed.
  const now = new Date(clock.now());
  return {
    id,
    alias: shortName(alias || ''),
    firstName: shortName(firstName || ''),
    lastName: shortName(lastName || ''),
    email: email || '',
    avatar: avatar || '',
    status: 'offline',
    lastSeen: now,
    createdAt: now,
    updatedAt: now,
  };
}

/**
 * Takes the id of the user, not of the contact record. A search hit for the same person has the
 * same id, which lets `toSections` merge the two.
 */
export const fromContact = (contact: Contact) => person(contact.contactUserId, { ...contact, avatar: contact.avatarUrl });

export const fromHit = ({ _id, _source }: UserSearchHit) => person(_id, { ..._source, avatar: _source.profilePicture });

export type PeopleSection = { title: string; data: SelectableUser[] };

/** The people by name, under its first letter. Whoever is listed twice keeps the first entry. */
export function toSections(people: SelectableUser[]): PeopleSection[] {
  // A Map keeps the last value set for a key, hence the reversal. From [1a, 2, 1b], 1b is set
  // first and 1a replaces it, so the first entry stays.
  const unique = [...new Map([...people].reverse().map((user) => [user.id, user])).values()].reverse();
  const sections = new Map<string, SelectableUser[]>();
  // Sorting before grouping leaves each section's people in order, as they are appended one by
  // one.
  for (const user of unique.sort((a, b) => compareNames(fullName(a), fullName(b)))) {
    const title = firstSign(fullName(user) || user.alias || '?');
    sections.set(title, [...(sections.get(title) ?? []), user]);
  }
  return [...sections].sort(([a], [b]) => (a < b ? -1 : 1)).map(([title, data]) => ({ title, data }));
}
