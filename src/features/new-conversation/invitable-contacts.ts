/*
 * Turns the device's address book into lettered sections of people to invite. Entries that share
 * an email address with a contact are dropped first, then those that the search text doesn't
 * match.
 */
import { firstSign } from '@/chat/people-names';
import { fullName } from '@/data/people/full-name';
import type { Contact } from '@/data/schema/people';
import { foldText } from '@/data/search/folding';
import type { DeviceContact } from '@/features/contacts/contact-config';

export const nameOf = ({ displayName, givenName, familyName }: DeviceContact) =>
  displayName || fullName({ firstName: givenName, lastName: familyName });

export type InviteesSection = { title: string; data: DeviceContact[] };

/** Who of the address book isn't among the person's contacts yet, found by name or first number, under their first letters. */
export function invitableContacts(device: DeviceContact[], own: Pick<Contact, 'email'>[], searchText: string): InviteesSection[] {
  const known = new Set(own.flatMap(({ email }) => email?.toLowerCase() || []));
  const wanted = foldText(searchText.trim());
  const matches = (contact: DeviceContact) =>
    [nameOf(contact), contact.givenName, contact.familyName].some((name) => name && foldText(name).includes(wanted)) ||
    contact.phoneNumbers?.[0]?.number.includes(searchText);

  const sections = new Map<string, DeviceContact[]>();
  for (const contact of device) {
    // A known address rules an entry out whatever is searched for; a blank search lets the others
    // through.
    if (contact.emails.some(({ email }) => known.has(email.toLowerCase())) || (wanted && !matches(contact))) continue;
    const title = firstSign(contact.displayName || contact.givenName || 'Unknown');
    sections.set(title, [...(sections.get(title) ?? []), contact]);
  }
  // Compares letters by character code, so "É" comes after "Z".
  return [...sections].sort(([a], [b]) => (a < b ? -1 : 1)).map(([title, data]) => ({ title, data }));
}
