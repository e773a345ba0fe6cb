import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { openDatabase } from '../../../test/open-database';
import { ConversationRepository } from '../conversations/conversation-repository';
import { MessageRepository } from '../messages/message-repository';
import { ContactRepository } from '../people/contact-repository';

let device: Awaited<ReturnType<typeof openDatabase>>;
let messages: MessageRepository;
let conversations: ConversationRepository;
let contacts: ContactRepository;

beforeAll(async () => {
  device = await openDatabase();
  messages = new MessageRepository(device.db, device.powerSync);
  conversations = new ConversationRepository(device.db, device.powerSync);
  contacts = new ContactRepository(device.db, device.powerSync);
  await messages.upsertMany([{ id: 'before', conversationId: 'c', senderId: 'ada', content: 'written before the first search' }]);
  for (const repository of [messages, conversations, contacts]) await repository.setupSearch();
});
afterAll(() => device.close());

const found = async (query: string, conversationId?: string) => (await messages.searchMessages(query, conversationId)).map(({ id }) => id);

/** Replaces a row the way the sync stream does. */
const stream = (table: string, id: string, row: object) =>
  device.powerSync.execute(`INSERT OR REPLACE INTO ps_data__${table}(id, data) VALUES (?, ?)`, [id, JSON.stringify(row)]);

describe('messages', () => {
  it.each([
    ["don't", "I DON'T know"],
    ['e-mail', 'my e-mail address'],
    ['12:30', 'at 12:30 sharp'],
    ['fish & chi', 'fish & chips'],
    ['"quo', 'a "quoted word'],
    ['OR NOT', 'or is it not?'],
    ['zoe', 'Zoë was there'],
  ])('finds %s', async (query, content) => {
    await messages.upsertMessage({ id: content, conversationId: 'c', senderId: 'ada', content });
    expect(await found(query)).toEqual([content]);
  });

  it('follows edits and deletions, within one conversation if asked', async () => {
    await messages.upsertMany(['x', 'y'].map((id) => ({ id, conversationId: `in ${id}`, senderId: 'ada', content: 'a walrus' })));
    expect(await found('walrus', 'in y')).toEqual(['y']);
    await messages.editMessage('x', 'a seal');
    expect([await found('walrus'), await found('seal')]).toEqual([['y'], ['x']]);
    await messages.softDeleteMessage('x');
    await messages.hardDeleteMessage('y');
    expect([await found('walrus'), await found('seal'), await found(' ')]).toEqual([[], [], []]);
  });

  it('writes nothing to the index when only the status of a message changes', async () => {
    const index = () => device.powerSync.getAll('SELECT id, hex(block) FROM messages_fts_data ORDER BY id');
    const before = await index();
    await messages.updateMessageStatus('before', 'read');
    expect(await index()).toEqual(before);
  });

  it('covers older messages, leaves a current index alone and mends one whose numbers belong to other rows', async () => {
    expect(await found('befo  first')).toEqual(['before']);
    const write = vi.spyOn(device.powerSync, 'writeTransaction');
    await messages.setupSearch();
    expect(write).not.toHaveBeenCalled();
    await device.powerSync.execute('UPDATE ps_data_local__messages SET rowid = rowid + 1000');
    await messages.setupSearch();
    await messages.hardDeleteMessage('before');
    expect(await found('written')).toEqual([]);
    write.mockRestore();
  });

  it('makes a large index little by little, also over the end of the app, and takes in what happens meanwhile', async () => {
    const other = await openDatabase();
    const many = new MessageRepository(other.db, other.powerSync);
    const record = (id: string, content: string) => ({ id, conversationId: 'c', senderId: 'ada', content });
    await many.upsertMany(Array.from({ length: 5000 }, (_, n) => record(`m${n}`, n % 1000 ? 'gravel' : `pearl ${n}`)));
    const write = other.powerSync.writeTransaction.bind(other.powerSync);
    const ended = vi.spyOn(other.powerSync, 'writeTransaction');
    // The index's tables, its first part, and the end of the app.
    ended.mockImplementationOnce(write).mockImplementationOnce(write).mockRejectedValueOnce(new Error('The app has ended.'));
    vi.spyOn(console, 'error').mockImplementationOnce(() => {});
    await expect(many.setupSearch()).rejects.toThrow('The app has ended.');
    ended.mockRestore();
    await many.editMessage('m1000', 'a diamond');
    await many.hardDeleteMessage('m2000');
    await many.upsertMessage(record('new', 'another pearl'));
    const restarted = new MessageRepository(other.db, other.powerSync);
    await restarted.setupSearch();
    const find = async (query: string) => (await restarted.searchMessages(query)).map(({ id }) => id).sort();
    expect([await find('pearl'), await find('diamond')]).toEqual([['m0', 'm3000', 'm4000', 'new'], ['m1000']]);
    await other.close();
  });
});

describe('conversations', () => {
  const find = async (query: string, userId = 'me') => (await conversations.searchConversations(query, userId)).map(({ id }) => id);
  const members = async (query: string) => (await conversations.searchConversationParticipants('team', query)).map(({ userId }) => userId);
  const contact = (fields: object) => ({ owner_user_id: 'me', contact_user_id: 'bo', ...fields });

  it('finds them by name, participants and contacts, through every change that the server sends', async () => {
    await stream('conversations', 'team', { name: 'Garden club', type: 'group' });
    await stream('conversation_participants', 'p1', { conversation_id: 'team', user_id: 'me', user_alias: 'myself', status: 'active' });
    await stream('conversation_participants', 'p2', { conversation_id: 'team', user_id: 'bo', user_alias: 'bo77', status: 'left' });
    await stream('contacts', 'k', contact({ alias: 'Bo', first_name: 'Boris', last_name: 'Lind' }));
    for (const query of ['garden', 'bo77', 'bor lin', 'GARD cl']) expect(await find(query), query).toEqual(['team']);
    expect([await find('garden', 'stranger'), await find('garden boris'), await find('myself')]).toEqual([[], [], []]);
    expect([await members('bo'), await members('garden')]).toEqual([['bo'], []]);

    await stream('conversations', 'team', { name: 'Chess club', type: 'group' });
    expect([await find('garden'), await find('chess'), await find('bo77'), await find('boris')]).toEqual([
      [],
      ['team'],
      ['team'],
      ['team'],
    ]);

    await stream('contacts', 'k', contact({ alias: 'Bo', first_name: 'Bertil' }));
    expect([await find('boris'), await find('bertil'), await members('bertil')]).toEqual([[], ['team'], ['bo']]);
    await stream('conversation_participants', 'p2', { conversation_id: 'team', user_id: 'bo', user_alias: 'bo78' });
    expect([await find('bo77'), await find('bo78'), await find('bertil')]).toEqual([[], ['team'], ['team']]);

    await contacts.updateContact('k', { firstName: 'Birger' });
    expect([await find('bertil'), await find('birger')]).toEqual([[], ['team']]);
    await device.powerSync.execute("DELETE FROM ps_data__contacts WHERE id = 'k'");
    await device.powerSync.execute("DELETE FROM ps_data__conversation_participants WHERE id = 'p2'");
    expect([await find('birger'), await members('bo'), await find('bo78')]).toEqual([[], [], []]);
  });

  it('gives each one once, those found by name first, and somebody before the groups that they are in', async () => {
    await stream('conversations', 'named', { name: 'Nils and friends', type: 'group' });
    await stream('conversations', 'with nils', { name: 'Choir', type: 'group' });
    await stream('conversations', 'direct', { type: 'direct' });
    for (const id of ['named', 'with nils', 'direct']) {
      await stream('conversation_participants', `${id} me`, { conversation_id: id, user_id: 'me' });
      await stream('conversation_participants', `${id} nils`, { conversation_id: id, user_id: 'nils', user_alias: 'nils' });
    }
    expect(await find('nils')).toEqual(['named', 'direct', 'with nils']);
  });

  it('finds archived ones and groups that were left among many others', async () => {
    for (const [id, place] of Object.entries({ a: {}, b: {}, kept: { is_archived: 1 }, gone: { status: 'left' } })) {
      await stream('conversations', id, { name: 'Choir', type: 'group' });
      await stream('conversation_participants', `${id} me`, { conversation_id: id, user_id: 'me', status: 'active', ...place });
    }
    expect((await conversations.searchConversations('choir', 'me', 2, true)).map(({ id }) => id).sort()).toEqual(['gone', 'kept']);
  });
});

it("finds the owner's contacts by any of their names or the address", async () => {
  for (const ownerUserId of ['me', 'you'])
    await contacts.createContact({ id: ownerUserId, ownerUserId, contactUserId: 'eva', firstName: 'Eva', email: 'eva.berg@example.org' });
  const find = async (query: string) => (await contacts.searchContactsFTS('me', query)).map(({ id }) => id);
  for (const query of ['ev', 'berg', 'eva@', 'eva exam']) expect(await find(query), query).toEqual(['me']);
  // On a new device the first question comes while the index is being made.
  await device.powerSync.execute('DROP TABLE contacts_fts');
  void contacts.setupSearch();
  expect(await find('eva')).toEqual(['me']);
});
