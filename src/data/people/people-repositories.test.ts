import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { isListed } from '@/chat/is-listed';
import { openDatabase } from '../../../test/open-database';
import { ConversationRepository } from '../conversations/conversation-repository';
import type { ConversationParticipant } from '../schema/conversations';
import { devices } from '../schema/people';
import { ContactRepository } from './contact-repository';
import { DeviceRepository } from './device-repository';

let device: Awaited<ReturnType<typeof openDatabase>>;
let conversations: ConversationRepository;
let contacts: ContactRepository;

beforeAll(async () => {
  device = await openDatabase();
  conversations = new ConversationRepository(device.db, device.powerSync);
  contacts = new ContactRepository(device.db, device.powerSync);
});
afterAll(() => device.close());

const ids = (rows: { id: string }[]) => rows.map(({ id }) => id);
const group = (id: string, people: string[], more = {}) =>
  conversations.createConversationWithParticipants({ id, type: 'group', createdBy: 'ada', ...more }, people);

it('lists conversations with their people, the newest message first, and those that two people share', async () => {
  await contacts.createContact({ ownerUserId: 'ada', contactUserId: 'bo', alias: 'Bobo' });
  await group('quiet', ['ada', 'bo']);
  await group('old', ['ada'], { lastMessageId: '01' });
  await group('new', ['ada', 'bo'], { lastMessageId: '02' });
  await group('talk', ['ada', 'bo'], { lastMessageId: '03', type: 'direct' });
  const listed = await conversations.getConversationsPaginated();
  expect(ids(listed)).toEqual(['talk', 'new', 'old', 'quiet']);
  expect(listed[0]?.participants.map(({ contact }) => contact?.alias)).toEqual([undefined, 'Bobo']);
  expect(listed[0]?.lastMessage).toBeNull();
  expect(ids(await conversations.getConversationsPaginated(2, 1))).toEqual(['new', 'old']);
  expect(ids(await conversations.getSharedConversationsPaginated('ada', 'bo'))).toEqual(['new', 'quiet']);
  expect(ids(await conversations.getSharedConversationsPaginated('ada'))).toEqual(['new', 'old', 'quiet']);
  expect(await conversations.getSharedConversationsPaginated('stranger', 'bo')).toEqual([]);
  expect(ids(await conversations.getConversationsForUser('bo'))).toEqual(['talk', 'new', 'quiet']);
  await conversations.leaveConversation('quiet', 'bo');
  expect(ids(await conversations.getSharedConversationsPaginated('ada', 'bo'))).toEqual(['new']);
});

it('leaves no conversation behind when a participant fails', async () => {
  await expect(group('half', ['ada', {} as string])).rejects.toThrow();
  expect(await conversations.getConversation('half')).toBeUndefined();
});

it("changes the person's own place in a conversation and nobody else's", async () => {
  await group('mine', ['ada', 'bo']);
  await conversations.setPinned('ada', ['mine', 'unknown'], true);
  await conversations.setArchived('ada', [], true);
  const before = await conversations.getParticipant('mine', 'ada');
  await conversations.setMute(before?.id ?? '', { isMuted: true, mutedUntil: '2026-01-01T00:00:00.000Z' });
  await conversations.muteConversation('ada', ['mine']);
  const own = await conversations.getParticipant('mine', 'ada');
  expect(own).toMatchObject({ isPinned: true, isArchived: false, isMuted: true, mutedUntil: null });
  expect(await conversations.getParticipant('mine', 'bo')).toMatchObject({ isPinned: false, isMuted: false });

  await conversations.leaveConversation('mine', 'ada');
  expect([await conversations.isParticipant('mine', 'ada'), await conversations.isParticipant('mine', 'bo')]).toEqual([false, true]);
  await conversations.deleteConversation('mine');
  expect((await conversations.getConversation('mine'))?.participants.map(({ status }) => status)).toEqual(['deleted', 'deleted']);
  expect(await conversations.updateConversation('unknown', { name: 'x' })).toBeUndefined();
});

it.each([
  ['by their row', (row: ConversationParticipant) => conversations.updateParticipantStatus(row.id, 'left')],
  ['by their name', (row: ConversationParticipant) => conversations.leaveConversation(row.conversationId, row.userId)],
])('keeps what the person has left in the archive, and a request that they refuse in no list: %s', async (_, leave) => {
  const listed: Record<string, boolean> = {};
  for (const status of ['active', 'pending'] as const) {
    const { id } = await conversations.createConversation({ type: 'direct', createdBy: 'bo' });
    await leave(await conversations.addParticipant({ conversationId: id, userId: 'ada', status }));
    const conversation = (await conversations.getConversation(id)) ?? expect.fail();
    listed[status] = isListed(conversation, 'ada', 'with-archive');
  }
  expect(listed).toEqual({ active: true, pending: false });
});

it('ends the mutes that ran out, and only those', async () => {
  const until = { ada: Date.now() - 1000, bo: Date.now() + 1000, cy: null };
  await conversations.createConversation({ id: 'muted', createdBy: 'ada' });
  for (const [userId, time] of Object.entries(until))
    await conversations.addParticipant({
      conversationId: 'muted',
      userId,
      isMuted: true,
      mutedUntil: time ? new Date(time).toISOString() : null,
    });
  expect(await conversations.clearExpiredMutes()).toBe(1);
  const { participants } = (await conversations.getConversation('muted')) ?? expect.fail();
  expect(participants.map(({ userId, isMuted }) => [userId, isMuted])).toEqual([
    ['ada', false],
    ['bo', true],
    ['cy', true],
  ]);
});

it('keeps the address book: lists, presence, favourites and blocks', async () => {
  const add = (id: string, more = {}) => contacts.createContact({ id, ownerUserId: 'cy', contactUserId: id, ...more });
  await add('k1', { firstName: 'Eva', lastInteractionAt: new Date(1000), lastSeenAt: '2026-01-01' });
  await add('k2', { email: 'bo_x@mivra.example', lastInteractionAt: new Date(2000) });
  await add('k3', { alias: 'No time' });
  expect(ids(await contacts.getContactsForOwner('cy'))).toEqual(['k2', 'k1', 'k3']);
  expect(ids(await contacts.searchContacts('cy', 'o_x'))).toEqual(['k2']);
  expect(ids(await contacts.searchContacts('cy', ''))).toEqual(['k2', 'k1', 'k3']);
  expect(await contacts.getContactCount('cy')).toBe(3);

  expect(await contacts.toggleFavorite('k1')).toMatchObject({ isFavorite: true, lastInteractionAt: new Date(1000).toISOString() });
  expect(await contacts.toggleBlocked('k1')).toMatchObject({ isBlocked: true, status: 'blocked' });
  expect(ids(await contacts.getBlockedContacts('cy'))).toEqual(['k1']);
  expect(await contacts.toggleBlocked('k1')).toMatchObject({ isBlocked: false, status: 'active' });
  const stranger = await contacts.blockStranger({ ownerUserId: 'cy', contactUserId: 'eve', alias: 'Eve' });
  expect(stranger).toMatchObject({ isBlocked: true, addedAt: null });
  await contacts.setupSearch();
  const lists = ['getContactsForOwner', 'getRecentContacts', 'getOnlineContacts', 'getFavoriteContacts'] as const;
  const found = [
    ...lists.map((list) => contacts[list]('cy')),
    contacts.searchContacts('cy', 'Eve'),
    contacts.searchContactsFTS('cy', 'Eve'),
  ];
  expect((await Promise.all(found)).flat().filter(({ id }) => id === stranger.id)).toEqual([]);
  expect([await contacts.getContactCount('cy'), (await contacts.getBlockedContacts('cy')).length]).toEqual([3, 1]);
  await contacts.deleteContact(stranger.id);
  expect(await contacts.getBlockedContacts('cy')).toEqual([]);
  expect(await contacts.updatePresence('k1', true)).toMatchObject({ chatStatus: 'online', lastSeenAt: '2026-01-01' });
  const left = await contacts.updatePresence('k1', false, 'away');
  expect([left?.chatStatus, left?.onlineAt !== null, left?.lastSeenAt !== '2026-01-01']).toEqual(['away', true, true]);
  expect(await contacts.toggleFavorite('unknown')).toBeUndefined();
});

it("finds a person's devices, the latest seen first, and keeps their push tokens", async () => {
  const repository = new DeviceRepository(device.db);
  const times = { createdAt: '2026', updatedAt: '2026' };
  for (const [id, lastSeenAt] of [
    ['phone', null],
    ['tablet', '2026-01-02'],
    ['web', '2026-01-01'],
  ] as const)
    await device.db.insert(devices).values({ id, userId: 'ada', deviceId: `${id}-id`, lastSeenAt, ...times });
  expect(ids(await repository.getAllDevices('ada'))).toEqual(['tablet', 'web', 'phone']);
  expect((await repository.getMostRecentlyActiveDevice('ada', 'tablet-id'))?.id).toBe('web');
  expect(await repository.updateVoipToken('phone', 'secret', 'ios')).toMatchObject({ voipToken: 'secret', voipPlatform: 'ios' });
  expect(await repository.clearVoipToken('phone')).toMatchObject({ voipToken: null, voipTokenUpdatedAt: null, status: 'active' });
  await repository.updateLastSeen('phone');
  expect((await repository.getMostRecentlyActiveDevice('ada'))?.id).toBe('phone');
  expect(await repository.updateLastSeen('phone', null)).toMatchObject({ lastSeenAt: null });
});

it('answers nothing instead of failing when the database is gone', async () => {
  const { db, powerSync, close } = await openDatabase();
  await close();
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const broken = new ConversationRepository(db, powerSync);
  expect([await broken.getConversationsPaginated(), await broken.isParticipant('a', 'b')]).toEqual([[], false]);
  await expect(broken.leaveConversation('a', 'b')).rejects.toThrow();
  expect(error.mock.calls.map(([line]) => String(line).split(':')[0])).toEqual([
    'Failed to get paginated conversations',
    'Failed to check participation',
    'Failed to leave conversation',
  ]);
  error.mockRestore();
});
