/*
 * Fills a store that has no users with three people, their contacts, two direct conversations and
 * a group, and gives back what each needs to sign in. A store with users gets no new people:
 * whoever of the three is still found there only has the password hash replaced.
 */
import { createGroup, openDirect } from '../conversations/conversations';
import type { Membership } from '../conversations/membership';
import type { Store } from '../store/store';
import { hashPassword } from './passwords';
import { addContact, createAccount } from './people';

export type DemoPerson = { id: string; email: string; password: string; alias: string; firstName: string; lastName: string };

export const DEMO_PEOPLE = [
  { email: 'mara@mivra.example', alias: 'Mara', firstName: 'Mara', lastName: 'Lindqvist' },
  { email: 'jonas@mivra.example', alias: 'Jonas', firstName: 'Jonas', lastName: 'Weber' },
  { email: 'amina@mivra.example', alias: 'Amina', firstName: 'Amina', lastName: 'Diallo' },
];

/** The people that a fresh server starts with. They know each other already. */
export async function settleDemoPeople(store: Store, membership: Membership, password: string): Promise<DemoPerson[]> {
  // The password is a setting: an older file follows it.
  const passwordHash = await hashPassword(password);
  // The hash is awaited beforehand, because this callback runs synchronously from start to end.
  return store.atomically(() => {
    const isNew = !store.get('SELECT 1 FROM users');
    if (isNew) {
      // All accounts come first: addContact copies the other's row and adds nothing when there is
      // none.
      const ids = DEMO_PEOPLE.map((person) => createAccount(store, { ...person, passwordHash }));
      // Contacts go one way, so three people make six rows.
      for (const owner of ids) for (const person of ids) if (owner !== person) addContact(store, owner, person);
      const [mara, jonas, amina] = ids as [string, string, string];
      openDirect(store, membership, mara, jonas);
      openDirect(store, membership, mara, amina);
      createGroup(store, membership, mara, [jonas, amina], { type: 'group', settings: { name: 'Sunday hike' } });
    }
    // Somebody whose address is no longer found is left out of the answer, and not created again.
    return DEMO_PEOPLE.flatMap((person) => {
      const user = store.get<{ id: string }>('SELECT id FROM users WHERE email = ?', person.email);
      if (!user) return [];
      store.update('users', user.id, { password_hash: passwordHash });
      return [{ ...person, id: user.id, password }];
    });
  });
}
