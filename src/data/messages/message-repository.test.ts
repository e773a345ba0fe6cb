import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { mergeMessages } from '@/chat/merge-messages';
import { openDatabase } from '../../../test/open-database';
import type { Message } from '../schema/messages';
import { storeHistory } from './history';
import type { MessageRecord } from './message-copies';
import { MessageRepository } from './message-repository';
import { storeSent } from './unsent-messages';

let device: Awaited<ReturnType<typeof openDatabase>>;
let repo: MessageRepository;
let conversationId = '';
let test = 0;

beforeAll(async () => {
  device = await openDatabase();
  repo = new MessageRepository(device.db, device.powerSync);
});
afterAll(() => device.close());
beforeEach(() => {
  conversationId = `conversation ${++test}`;
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 10, minute)).toISOString();
const id = (name: string) => `${test} ${name}`;
const record = (name: string, more: Partial<MessageRecord> = {}): MessageRecord => ({
  id: id(name),
  conversationId,
  senderId: 'ada',
  content: name,
  createdAt: at(0),
  updatedAt: at(0),
  ...more,
});
const names = (messages: { id: string }[]) => messages.map((message) => message.id.replace(`${test} `, ''));
const picture = { id: 'picture', name: 'a.jpg', type: 'image/jpeg', size: 3 };
const link = (messageId: string) => ({
  id: `${messageId} link`,
  messageId,
  conversationId,
  url: 'https://mivra.example',
  createdAt: at(0),
});

describe('a copy that arrives again', () => {
  it('replaces what it carries and leaves the rest', async () => {
    await repo.upsertMessage(record('m', { replyPreview: 'quoted', readAt: at(1), threadInfo: { replyCount: 2 } }));
    const again = await repo.upsertMessage({
      ...record('m', { content: 'new', status: 'delivered', replyPreview: null, readAt: null }),
      updatedAt: null,
    });
    expect(again).toMatchObject({ content: 'new', status: 'delivered', replyPreview: null, readAt: at(1), updatedAt: at(0) });
    expect(again?.threadInfo).toEqual({ replyCount: 2 });
    expect(await repo.getMessage(id('m'))).toMatchObject({ ...again, retryCount: 0, editHistory: [], media: [], links: [] });
  });

  it('leaves a newer text, and through whose hands that came', async () => {
    const copy = record('m', { metadata: { hands: ['phone'] } });
    await repo.upsertMessage(copy);
    await repo.updateMessageAfterEdit(id('m'), { content: 'corrected', isEdited: true, editedAt: at(1), hands: ['stranger'] });
    await repo.upsertMany([copy]);
    expect(await repo.getMessage(id('m'))).toMatchObject({ content: 'corrected', metadata: { hands: ['stranger'] } });
  });

  it('never brings back what was deleted', async () => {
    await repo.upsertMessage(record('m', { locationType: 'static', locationData: { latitude: 1 } }));
    await repo.addMediaToMessage(id('m'), conversationId, [picture]);
    await repo.createMessageLink(link(id('m')));
    await repo.softDeleteMessage(id('m'), true);
    const bare = { content: null, editHistory: [], locationData: null, isDeletedForAll: true, media: [], links: [] };
    expect(await repo.getMessage(id('m'))).toMatchObject(bare);

    await repo.upsertMessage(
      record('m', { locationType: 'static', locationData: { latitude: 1 }, isDeletedForAll: false, deletedAt: null }),
    );
    await repo.upsertMany([record('m', { isEdited: true, editHistory: [{ content: 'before the edit', editedAt: 1 }] })]);
    expect(await repo.addMediaToMessage(id('m'), conversationId, [picture])).toEqual([]);
    expect(await repo.createMessageLink(link(id('m')))).toBeUndefined();
    await repo.updateMessageAfterEdit(id('m'), { content: 'edited elsewhere', isEdited: true });
    expect(await repo.getMessage(id('m'))).toMatchObject(bare);
    const answer = record('answer', { replyToMessageId: id('m'), replyPreview: 'm' });
    expect(await repo.upsertMany([answer])).toMatchObject([{ content: 'answer', replyPreview: null }]);
  });

  it('never brings back what the person removed from this device', async () => {
    await repo.upsertMessage(record('m'));
    await repo.upsertMessage(record('n'));
    await repo.hardDeleteMessages([id('m'), id('m'), id('not here yet')]);
    await repo.deleteMessagesByConversation(conversationId);
    const copies = ['m', 'n', 'not here yet', 'new'].map((name) => record(name));
    expect(names(await repo.upsertMany(copies))).toEqual(['new']);
    expect(await repo.addMediaToMessage(id('m'), conversationId, [picture])).toEqual([]);
    expect(await repo.getDeletedIds(copies.map((copy) => copy.id))).toEqual(new Set([id('m'), id('n'), id('not here yet')]));
  });

  it('deletes here what was deleted on the device that it comes from', async () => {
    await repo.upsertMessage(record('m'));
    await repo.addMediaToMessage(id('m'), conversationId, [picture]);
    await repo.upsertMany([record('m', { deletedAt: at(5) })]);
    expect(await repo.getMessage(id('m'))).toMatchObject({ content: null, deletedAt: at(5), media: [] });
  });

  it('never undoes an edit, and brings a later one', async () => {
    await repo.upsertMessage(record('m'));
    await repo.createMessageLink(link(id('m')));
    await repo.updateMessageAfterEdit(id('m'), { content: 'second', isEdited: true, editedAt: at(5) });
    await repo.updateMessageAfterEdit(id('m'), { content: 'first', isEdited: true, editedAt: at(4) });
    await repo.upsertMessage(record('m', { isEdited: false, editHistory: [] }));
    const history = [{ content: 'm', editedAt: Date.parse(at(5)) }];
    expect(await repo.getMessage(id('m'))).toMatchObject({ content: 'second', isEdited: true, editHistory: history, links: [] });

    const later = [...history, { content: 'second', editedAt: Date.parse(at(6)) }];
    await repo.upsertMany([record('m', { content: 'third', isEdited: true, editHistory: later })]);
    expect(await repo.getMessage(id('m'))).toMatchObject({ content: 'third', editHistory: later });
  });

  it('isn’t shown in place of a correction that was made before it was pinned, and came after that', async () => {
    await repo.upsertMessage(record('m'));
    const pinned = await repo.updateMessageAfterPin(id('m'), { isPinned: true, pinnedAt: at(3), pinnedBy: 'ada' });
    const corrected = await repo.updateMessageAfterEdit(id('m'), { content: 'better', isEdited: true, editedAt: at(1), updatedAt: at(1) });
    for (const copies of [
      [pinned, corrected],
      [corrected, pinned],
    ] as Message[][])
      expect(copies.reduce<Message[]>((shown, copy) => mergeMessages(shown, [copy]), [])).toEqual([corrected]);
  });

  it("is skipped, and only it, when it reuses the id of somebody else's message", async () => {
    await repo.upsertMessage(record('m'));
    const stored = await repo.upsertMany([
      record('before'),
      record('m', { senderId: 'eve', content: 'forged' }),
      record('m', { conversationId: 'elsewhere', content: 'forged' }),
      record('after'),
    ]);
    expect(names(stored)).toEqual(['before', 'after']);
    expect(await repo.upsertMessage(record('m', { senderId: 'eve' }))).toBeUndefined();
    expect(await repo.addMediaToMessage(id('m'), 'elsewhere', [picture])).toEqual([]);
    expect(await repo.getMessage(id('m'))).toMatchObject({ content: 'm', senderId: 'ada', media: [] });
  });
});

it('stores a batch whole or not at all, each id once, and fills in missing times', async () => {
  const many = Array.from({ length: 250 }, (_, n) => record(`n${n}`));
  const broken = { ...record('broken'), id: null } as unknown as MessageRecord;
  await expect(repo.upsertMany([...many, broken])).rejects.toThrow();
  expect(await repo.getAllMessageIdsByConversation(conversationId)).toEqual([]);

  const stored = await repo.upsertMany([...many, record('n0', { content: 'again', createdAt: null })]);
  expect(stored).toHaveLength(251);
  expect(await repo.getAllMessageIdsByConversation(conversationId)).toHaveLength(250);
  const first = await repo.getMessage(id('n0'));
  expect(first?.content).toBe('again');
  expect(Date.now() - Date.parse(first?.createdAt ?? '')).toBeLessThan(60_000);
});

it('writes down only what is in a message, whatever happens to it', async () => {
  await repo.upsertMessage(record('m'));
  const stored = async () => {
    const { data } = await device.powerSync.get<{ data: string }>('SELECT data FROM ps_data_local__messages WHERE id = ?', [id('m')]);
    return Object.keys(JSON.parse(data)).sort();
  };
  const always = ['content', 'conversation_id', 'created_at', 'sender_id', 'status', 'type', 'updated_at'];
  expect(await stored()).toEqual(always);
  await repo.pinMessage(id('m'), 'ada');
  expect(await repo.getMessage(id('m'))).toMatchObject({ isPinned: true, pinnedBy: 'ada', mentions: [], isEdited: false });
  await repo.unpinMessage(id('m'));
  await repo.upsertMessage(record('m', { forwardCount: 0, replyToMessageId: null }));
  await repo.noteDelivered([{ messageId: id('m'), conversationId, deliveredAt: at(1) }]);
  expect(await stored()).toEqual([...always, 'delivered_at'].sort());
});

it('keeps every one of several quick edits, retries and taps on a reaction', async () => {
  await repo.upsertMessage(record('m', { content: null }));
  await Promise.all(['a', 'b', 'c'].map((text) => repo.editMessage(id('m'), text)));
  const edited = await repo.getMessage(id('m'));
  expect(edited?.editHistory?.map(({ content }) => content)).toEqual(['', 'a', 'b']);
  await Promise.all([repo.incrementRetryCount(id('m')), repo.incrementRetryCount(id('m'))]);
  expect((await repo.getMessage(id('m')))?.retryCount).toBe(2);
  const tap = () => repo.toggleReaction(id('m'), 'ada', '', '👍', conversationId);
  expect((await Promise.all([tap(), tap(), tap()])).map(({ action }) => action)).toEqual(['added', 'removed', 'added']);
  expect(await repo.editMessage('unknown', 'x')).toBeUndefined();
});

describe('pages', () => {
  const page = (messages: Promise<{ id: string }[]>) => messages.then(names);

  it('follow each other in both directions without a gap, also among messages of one moment', async () => {
    await repo.upsertMany(['a', 'b', 'c', 'd', 'e'].map((name, n) => record(name, { createdAt: at(n >> 1) })));
    expect(await page(repo.getMessagesByConversation(conversationId, 2))).toEqual(['e', 'd']);
    const d = { id: id('d'), createdAt: at(1) };
    expect(await page(repo.getMessagesByConversation(conversationId, 2, d))).toEqual(['c', 'b']);
    expect(await page(repo.getMessagesByConversation(conversationId, 9, at(1)))).toEqual(['b', 'a']);
    expect(await page(repo.getMessagesByConversationAfter(conversationId, 9, at(0)))).toEqual(['c', 'd', 'e']);
    expect(await page(repo.getMessagesAroundMessage(conversationId, id('c'), 2))).toEqual(['d', 'c', 'b']);
    expect(await page(repo.getMessagesAroundMessage('elsewhere', id('c')))).toEqual([]);
  });

  it('leave out deleted messages where the whole history or a thread is read', async () => {
    await repo.upsertMany([record('a'), ...['b', 'c'].map((name) => record(name, { replyToMessageId: id('a'), isPinned: true }))]);
    const before = await repo.countMessages();
    await repo.softDeleteMessages([id('c')]);
    await repo.upsertMessage(record('elsewhere', { replyToMessageId: id('a'), conversationId: 'elsewhere' }));
    expect(await page(repo.getThreadMessages(id('a')))).toEqual(['b']);
    expect(await page(repo.getPinnedMessages(conversationId))).toEqual(['b']);
    expect(await repo.countMessages()).toBe(before);
    const { messages } = await repo.getMessagesPaginated(before + 1);
    expect(messages.map((message) => message.id)).not.toContain(id('c'));
    expect(await repo.getMessagesPaginated(50, messages.at(-2))).toMatchObject({ hasMore: false, messages: [messages.at(-1)] });
  });
});

it('deletes for good with media and links, but leaves receipts and reactions to the server', async () => {
  await repo.upsertMany([record('a'), record('b')]);
  for (const name of ['a', 'b']) {
    await repo.addMediaToMessage(id(name), conversationId, [{ ...picture, id: id(`${name} picture`) }]);
    await repo.createMessageLink({ ...link(id(name)), status: 'extracted', extractedAt: new Date('2026-01-01T10:00:00.750Z') });
    await repo.createReaction({ messageId: id(name), userId: 'ada', emoji: '👍', conversationId });
  }
  expect((await repo.getConversationLinks(conversationId))[0]?.extractedAt).toEqual(new Date('2026-01-01T10:00:00Z'));
  await repo.hardDeleteMessage(id('a'));
  expect(await repo.getMediaByConversation(conversationId)).toMatchObject([{ message: { content: 'b' } }]);
  await repo.deleteMessagesByConversation(conversationId);
  expect([await repo.getMediaByConversation(conversationId), await repo.getConversationLinks(conversationId)]).toEqual([[], []]);
  expect(await repo.getReactionsForConversation(conversationId)).toHaveLength(2);
});

it('finds media by kind and adds each item once', async () => {
  await repo.upsertMessage(record('m'));
  const items = ['image/jpeg', 'video/mp4', 'application/pdf'].map((type) => ({ ...picture, id: id(type), type, createdAt: at(1) }));
  await repo.addMediaToMessage(id('m'), conversationId, items);
  const again = await repo.addMediaToMessage(id('m'), conversationId, [{ ...items[0], name: 'renamed.jpg', type: 'image/png', size: 1 }]);
  expect(again).toMatchObject([{ name: 'a.jpg', type: 'image/jpeg', status: 'uploaded', metadata: {} }]);
  const found = await repo.getMediaByConversation(conversationId, 50, undefined, ['image', 'video']);
  expect(found.map(({ type }) => type).sort()).toEqual(['image/jpeg', 'video/mp4']);
  await repo.upsertMessage(record('other'));
  expect(await repo.getMediaCountByConversationAndDateRange(conversationId, at(0), at(1))).toBe(3);
  expect(await repo.getMediaCountByConversationAndDateRange(conversationId, at(1), at(2))).toBe(0);
});

it('keeps a photo whose id another message’s file has taken before', async () => {
  for (const name of ['theirs', 'photo', 'later']) await repo.upsertMessage(record(name));
  const [theirs] = await repo.addMediaToMessage(id('theirs'), conversationId, [{ ...picture, id: id('same'), name: 'nothing.txt' }]);
  const photo = { ...picture, id: id('same'), name: 'photo.jpg' };
  // It may come more than once.
  const [first] = await repo.addMediaToMessage(id('photo'), conversationId, [photo]);
  expect(await repo.addMediaToMessage(id('photo'), conversationId, [photo])).toEqual([first]);
  const later = record('later', { updatedAt: at(5) });
  for (let times = 0; times < 2; times++) await storeHistory(device.powerSync, [{ ...later, media: [photo] }]);
  expect(await repo.getMediaByMessage(id('photo'))).toMatchObject([{ id: first?.id, name: 'photo.jpg' }]);
  expect(await repo.getMediaByMessage(id('later'))).toMatchObject([{ name: 'photo.jpg' }]);
  expect(await repo.getMediaByMessage(id('theirs'))).toEqual([theirs]);
});

it('writes one receipt for each reader, and refuses a broken list of reactions whole', async () => {
  const receipt = (userId: string) => ({ messageId: id('m'), userId, userName: '', readAt: at(3), conversationId });
  const first = await repo.createReadReceipt(receipt('ada'));
  expect(await repo.createReadReceipt({ ...receipt('ada'), readAt: at(4) })).toEqual(first);
  const readers = ['ada', ...Array.from({ length: 120 }, (_, n) => `u${n}`), 'u0'];
  const written = await repo.createBulkReadReceipts(readers.map(receipt));
  expect([written.length, written[0]?.userName]).toEqual([120, null]);
  expect(await repo.getReadReceiptsForMessage(id('m'))).toHaveLength(121);

  const reaction = { messageId: id('m'), userId: 'ada', emoji: '👍', conversationId };
  await expect(repo.createBulkReactions([reaction, { ...reaction, emoji: '' }])).rejects.toThrow('Invalid reaction: ');
  expect(await repo.getReactionsForMessage(id('m'))).toEqual([]);
});

it('marks as sent what the server has taken in another order than it was written, as a repeated text after a newer one', async () => {
  const me = { userId: 'me', deviceId: 'here' };
  const own = { senderId: me.userId, senderDeviceId: me.deviceId, status: 'sending' as const };
  for (const name of ['older', 'newer', 'waiting']) await repo.upsertMessage(record(name, own));
  const sent = [
    { id: id('older'), createdAt: at(9), status: 'sent' as const },
    { id: id('newer'), createdAt: at(8), status: 'sent' as const },
  ];
  await storeSent(device.powerSync, me, conversationId, sent);
  const rows = await repo.getMessagesByIds(['older', 'newer', 'waiting'].map(id));
  expect(rows.sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1)).map((row) => [row.id, row.status])).toEqual([
    [id('newer'), 'sent'],
    [id('older'), 'sent'],
    [id('waiting'), 'sending'],
  ]);
});
