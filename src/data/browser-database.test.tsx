import { afterAll, expect, it } from 'vitest';
import { conversationListQuery } from './conversations/conversation-list';
import { ConversationRepository } from './conversations/conversation-repository';
import { MessageRepository } from './messages/message-repository';
import { ContactRepository } from './people/contact-repository';
import { getPowerSyncInstance, PowerSyncManager } from './power-sync-manager';

afterAll(() => getPowerSyncInstance().powerSync.close());

it("stores, lists and finds the same in the browser's own database", async () => {
  const { db, powerSync } = getPowerSyncInstance();
  const messages = new MessageRepository(db, powerSync);
  const conversations = new ConversationRepository(db, powerSync);
  const contacts = new ContactRepository(db, powerSync);
  for (const repository of [messages, conversations, contacts]) await repository.setupSearch();

  await contacts.createContact({ ownerUserId: 'me', contactUserId: 'bo', firstName: 'Boris' });
  await conversations.createConversationWithParticipants({ id: 'c', createdBy: 'me', type: 'group', name: 'Choir', lastMessageId: 'b' }, [
    'me',
    'bo',
  ]);
  await messages.upsertMany(
    ['a', 'b'].map((id) => ({
      id,
      conversationId: 'c',
      senderId: 'bo',
      content: `don't ${id}`,
      createdAt: `2026-01-0${id === 'a' ? 1 : 2}`,
    })),
  );
  await messages.addMediaToMessage('b', 'c', [{ name: 'a.jpg', type: 'image/jpeg', size: 1, metadata: { width: 3 } }]);
  await messages.editMessage('a', 'changed');
  await messages.toggleReaction('b', 'me', null, '👍', 'c');

  expect(await messages.getMessagesByConversation('c')).toMatchObject([
    { id: 'b', isEdited: false, media: [{ metadata: { width: 3 } }], reactions: [{ emoji: '👍' }] },
    { id: 'a', isEdited: true, editHistory: [{ content: "don't a" }] },
  ]);
  expect(await conversationListQuery(powerSync, 'me').execute()).toMatchObject([
    { name: 'Choir', isPrivate: false, lastMessage: { id: 'b' } },
  ]);
  expect((await messages.searchMessages("don't")).map(({ id }) => id)).toEqual(['b']);
  expect((await conversations.searchConversations('boris', 'me')).map(({ id }) => id)).toEqual(['c']);
  expect(await contacts.searchContactsFTS('me', 'bor')).toMatchObject([{ contactUserId: 'bo', isBlocked: false }]);
  await messages.softDeleteMessage('b', true);
  expect(await messages.getMessage('b')).toMatchObject({ content: null, isDeletedForAll: true, media: [] });

  const manager = PowerSyncManager.getInstance();
  await manager.clearInPlace();
  expect(await manager.getTableStats()).toEqual({ messages: 0, conversations: 0, contacts: 0, media: 0 });
  await messages.upsertMany([{ id: 'n', conversationId: 'd', senderId: 'bo', content: 'for the next one' }]);
  expect((await messages.searchMessages('next')).map(({ id }) => id)).toEqual(['n']);
  expect(await messages.searchMessages("don't")).toEqual([]);
  expect(await manager.verifyIntegrity()).toBe(true);
});
