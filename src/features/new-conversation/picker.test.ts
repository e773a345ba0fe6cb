/*
 * Checks the picker's rules without drawing a screen: selecting against a real chat store, sorting
 * people into sections, finding partners and members, and filtering the address book. The fixtures
 * carry just the fields that the rules read and are cast to the full types.
 */
import { expect, it } from 'vitest';
import type { ChatConversation } from '@/chat/chat-message';
import { createChatStore } from '@/chat/store/chat-store';
import type { Contact } from '@/data/schema/people';
import type { DeviceContact } from '@/features/contacts/contact-config';
import { invitableContacts } from './invitable-contacts';
import { directPartners, isMemberNamed, MOST_MEMBERS, membersOf, preselect, toggleParticipant } from './picker-rules';
import { fromContact, fromHit, type SelectableUser, toSections } from './selectable-user';

/**
 * Toggling and preselecting look at the id alone, so nothing else is filled in.
 */
const user = (id: string) => ({ id }) as SelectableUser;

it('a tap selects, another takes back, and a full group takes nobody more', () => {
  const store = createChatStore();
  const ids = () => (store.getState().participants as SelectableUser[]).map(({ id }) => id);
  // The second "b" takes the first one out again, and "a" and "c" keep their order.
  for (const id of ['a', 'b', 'c', 'b']) toggleParticipant(store, user(id));
  expect(ids()).toEqual(['a', 'c']);
  // On a slow line the people that a group begins with come after the first taps.
  preselect(store, [user('d'), user('c')]);
  // "c" is both picked and preselected: it moves to the preselected people and isn't doubled,
  // while "a" follows behind them.
  expect(ids()).toEqual(['d', 'c', 'a']);
  store.getState().setParticipants(Array.from({ length: MOST_MEMBERS }, (_, n) => user(String(n))));
  toggleParticipant(store, user('one too many'));
  expect(ids()).toHaveLength(MOST_MEMBERS);
  // The limit stops additions only. Somebody already in a full group can still be taken out, which
  // leaves 99.
  toggleParticipant(store, user('7'));
  expect(ids()).toHaveLength(MOST_MEMBERS - 1);
});

// Id 1 comes as a contact and as a hit; the contact is listed first and wins.
it('people found twice are listed once, with the contact’s names, under the letter of their first name', () => {
  const contact = fromContact({ contactUserId: '1', firstName: 'Élodie', alias: 'elo' } as Contact);
  const hit = (_id: string, firstName?: string, alias?: string) => fromHit({ _id, _source: { firstName, alias } });
  const sections = toSections([
    contact,
    hit('1', 'Somebody'),
    hit('2', 'bea'),
    hit('3', 'Ana'),
    hit('4', 'Bo'),
    hit('5', '', 'zed'),
    hit('6'),
  ]);
  // "?" is for the hit without any text, and "zed" stands under Z by alias, having no first name.
  // "É" follows "Z" because titles are compared by character code.
  expect(sections.map(({ title, data }) => [title, ...data.map(({ id }) => id)])).toEqual([
    ['?', '6'],
    ['A', '3'],
    ['B', '2', '4'],
    ['Z', '5'],
    ['É', '1'],
  ]);
});

it('whoever has a chat with the person isn’t offered for a new one, unless it is out of sight; members who left can be added', () => {
  const chat = (id: string, type: string, ...people: [userId: string, status: string][]) =>
    ({ id, type, participants: people.map(([userId, status]) => ({ userId, status })) }) as ChatConversation;
  // Only chat 1 yields a partner. In 2 the person has deleted their side, 3 is a group, 4 has
  // nobody else in it and 5 is archived.
  const chats = [
    chat('1', 'direct', ['me', 'active'], ['bo', 'active']),
    chat('2', 'direct', ['me', 'deleted'], ['ada', 'active']),
    chat('3', 'group', ['me', 'active'], ['eve', 'active'], ['ian', 'left'], ['ann', 'deleted']),
    chat('4', 'direct', ['me', 'active']),
    {
      ...chat('5', 'direct', ['cy', 'active']),
      participants: [{ userId: 'me', status: 'active', isArchived: true }, { userId: 'cy' }],
    } as ChatConversation,
  ];
  expect([...directPartners(chats, 'me')]).toEqual(['bo']);
  // Ian has left and Ann has deleted the chat, so both can be added again.
  expect([...membersOf(chats[2])]).toEqual(['me', 'eve']);
  expect(membersOf(undefined).size).toBe(0);
  const participants = [
    { userId: 'a', userAlias: 'Jonas', status: 'active', contact: { alias: 'Jo', firstName: 'Jonas', lastName: 'Weber' } },
    { userId: 'b', userAlias: 'Amina', status: 'left' },
  ];
  const sought = (name: string) => isMemberNamed({ participants } as never, name);
  // "jonas weber" is found through the contact's full name. Amina has the right name but has left,
  // so she doesn't count.
  expect(['jon', 'jonas weber', 'Amina', 'Eve'].map(sought)).toEqual([true, true, false, false]);
});

it('the address book offers those who aren’t contacts yet, found by name or first number', () => {
  const entry = (displayName: string, email: string, ...numbers: string[]): DeviceContact => ({
    displayName,
    emails: email ? [{ email }] : [],
    phoneNumbers: numbers.map((number) => ({ number })),
  });
  // Bo is a contact already, despite the different case of the address. The last entry has neither
  // display name nor given name and falls under "U" for "Unknown".
  const book = [
    entry('bo', 'Bo@x.org'),
    entry('Ada', 'ada@x.org', '111', '555'),
    entry('Zoe', '', '555'),
    { familyName: 'Nameless', emails: [] },
  ];
  const found = (text = '') => invitableContacts(book, [{ email: 'BO@X.org' }], text).map(({ title }) => title);
  expect(found()).toEqual(['A', 'U', 'Z']);
  // Ada has 555 too, but as her second number, which isn't searched.
  expect(found('555')).toEqual(['Z']);
  // Matches the family name, regardless of case.
  expect(found('nameL')).toEqual(['U']);
});
