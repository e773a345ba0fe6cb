import type { ContactRepository } from '@/data/people/contact-repository';
import { log } from '@/platform/basics/log';

/** Somebody from the address book who uses Mivra, as the server knows them. */
export type FoundUser = {
  _id: string;
  alias?: string | null;
  firstName?: string | null;
  lastName?: string | null;
  email?: string | null;
  profilePicture?: string | null;
};

/** New people become contacts; those who are contacts already keep their names and get their current picture. */
export async function saveFoundUsers(contacts: ContactRepository, ownerUserId: string, users: FoundUser[]) {
  for (const { _id: contactUserId, alias, firstName, lastName, email, profilePicture } of users) {
    const names = { alias: alias || '', firstName: firstName || '', lastName: lastName || '', email: email || '' };
    await contacts
      .saveFoundContact({ ownerUserId, contactUserId, ...names, avatarUrl: profilePicture || '' })
      .catch((failure) => log.error('[ContactSync] Error saving contact:', failure));
  }
}
