/*
 * Tests the saving of found people against a database opened for the test, and the contact search
 * with fake timers and a repository whose promises the test settles by hand. That makes it
 * possible to answer a newer question before an older one, in a fixed order and without real
 * waiting.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { ContactRepository } from '@/data/people/contact-repository';
import type { Contact } from '@/data/schema/people';
import { openDatabase } from '../../../test/open-database';
import { createContactSearch } from './contact-search';
import { saveFoundUsers } from './found-users';

afterEach(() => vi.useRealTimers());

it('people found on the server become contacts once; known ones keep their names and get their picture', async () => {
  const { db, powerSync, close } = await openDatabase();
  const contacts = new ContactRepository(db, powerSync);
  // Bo is a contact beforehand, with a name and a picture that differ from the server's, so the
  // rows below show which of each was kept.
  await contacts.createContact({ ownerUserId: 'me', contactUserId: 'bo', alias: 'My Bo', avatarUrl: 'old' });
  const found = [
    { _id: 'bo', alias: 'Bo', profilePicture: 'new' },
    { _id: 'ada', alias: 'Ada', firstName: 'Ada' },
  ];
  await saveFoundUsers(contacts, 'me', found);
  // The same list a second time: a person saved twice would show up as a third row.
  await saveFoundUsers(contacts, 'me', found);
  const rows = await contacts.getContactsForOwner('me');
  expect(rows.map(({ contactUserId, alias, avatarUrl }) => [contactUserId, alias, avatarUrl]).sort()).toEqual([
    ['ada', 'Ada', ''],
    ['bo', 'My Bo', 'new'],
  ]);
  await close();
});

it('the search waits for a pause in the typing, and a late answer to an older question is dropped', async () => {
  vi.useFakeTimers();
  // Holds the resolve function of each query under its text, so that the test can choose when it
  // is answered.
  const answers = new Map<string, (found: Contact[]) => void>();
  const searchContactsFTS = vi.fn((_: string, text: string) => new Promise<Contact[]>((answer) => answers.set(text, answer)));
  let state: { isSearchActive?: boolean; searchResults?: Contact[] } = {};
  const { handleSearch, clearSearch } = createContactSearch({ contactsRepo: { searchContactsFTS }, ownerUserId: 'me' }, (change) => {
    state = { ...state, ...change };
  });
  const ask = async (...texts: string[]) => {
    // No time passes between the texts of one call, so 'a' and 'al' lose their timers and only
    // 'ali' is asked after 300 ms.
    for (const text of texts) handleSearch(text);
    await vi.advanceTimersByTimeAsync(300);
  };
  const answer = async (text: string) => {
    answers.get(text)?.([{ id: text } as Contact]);
    // Moves no time on, but lets the waiting promise callbacks run, so the state is read after the
    // search has published.
    await vi.advanceTimersByTimeAsync(0);
    return state.searchResults?.map(({ id }) => id);
  };

  await ask('a', 'al', 'ali');
  await ask('alina');
  expect(searchContactsFTS.mock.calls.map(([, text]) => text)).toEqual(['ali', 'alina']);
  expect(await answer('alina')).toEqual(['alina']);
  expect(await answer('ali')).toEqual(['alina']);

  await ask('bo');
  clearSearch();
  // The query for 'bo' had already started, so clearing couldn't stop it through the timer; its
  // answer is dropped by the counter.
  expect(await answer('bo')).toEqual([]);
  await ask('   ');
  expect(state).toMatchObject({ isSearchActive: false, searchResults: [] });
});
