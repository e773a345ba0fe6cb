import { forgetNotificationsOf } from '@/api/notifications/unread-notifications';
import type { ChatMessage } from '@/chat/chat-message';
import { endEdit } from '@/chat/editing';
import { mergeMessages } from '@/chat/merge-messages';
import { addArrivals, hasOlderMessages } from '@/chat/message-window';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import { WINDOW } from '@/chat/store/message-actions';
import type { StoredMessages } from '@/data/messages/stored-messages';
import { events } from '@/platform/basics/events';
import type { OtherTabs } from './other-tabs';

/** What of the device has to do with the screen. */
export type Showing = { store: ChatStoreApi; otherTabs: OtherTabs; shown: { isOpen(conversationId: string): boolean } };

/** Nobody can finish correcting what is deleted, wherever that was done, and an answer that was begun quotes nothing of it. */
export function endEditOf({ store }: Pick<Showing, 'store'>, conversationId: string, gone: string[]) {
  const { getComposerEditContext, getComposerReplyContext, setComposerReplyContext } = store.getState();
  const edited = getComposerEditContext(conversationId)?.messageId;
  if (edited && gone.includes(edited)) endEdit(store, conversationId);
  const reply = getComposerReplyContext(conversationId);
  if (reply && gone.includes(reply.replyToMessageId))
    setComposerReplyContext(conversationId, { ...reply, replyPreview: '', replyMedia: [], replyMediaIndex: null });
}

/** Lays what was stored over a message on the screen, when it is there, and tells the other tabs to do the same. */
export function showChange(
  { store, otherTabs }: Pick<Showing, 'store'> & Partial<Pick<Showing, 'otherTabs'>>,
  { id, conversationId }: Pick<ChatMessage, 'id' | 'conversationId'>,
  changes: Partial<ChatMessage>,
) {
  otherTabs?.tell({ conversationId, changed: [id] });
  const { messages, setMessage } = store.getState();
  if (messages[conversationId]?.some((message) => message.id === id)) setMessage(conversationId, id, changes);
  if (changes.deletedAt) endEditOf({ store }, conversationId, [id]);
  events.emit('messagesChanged', [id]);
}

/** Takes messages that are no longer stored off the screen, in all tabs. */
export function hideMessages({ store, otherTabs }: Pick<Showing, 'store' | 'otherTabs'>, conversationId: string, ids: string[]) {
  otherTabs.tell({ conversationId, changed: ids });
  forgetNotificationsOf(ids);
  endEditOf({ store }, conversationId, ids);
  const gone = new Set(ids);
  const { messages, setMessages } = store.getState();
  if (messages[conversationId]?.some(({ id }) => gone.has(id)))
    setMessages(conversationId, (window) => window.filter(({ id }) => !gone.has(id)));
  events.emit('messagesChanged', ids);
}

/**
 * Shows stored messages in the window of their conversation. A window that nobody has opened stays empty: it is filled from the rows
 * when somebody does. One that is closed again is kept in step, but doesn't grow.
 */
export function showMessages({ store, shown }: Pick<Showing, 'store' | 'shown'>, conversationId: string, messages: ChatMessage[]) {
  const state = store.getState();
  const isOpen = shown.isOpen(conversationId);
  if (!messages.length || (!isOpen && !state.messages[conversationId]?.length)) return;
  const hasOlder = hasOlderMessages(state, conversationId);
  state.setMessages(conversationId, (window) => {
    const merged = addArrivals(window, messages, hasOlder);
    return isOpen ? merged : merged.slice(0, Math.max(WINDOW, window.length));
  });
}

/**
 * Shows stored messages of another device in the window of their conversation. Years may come in behind what is on the screen: a window is
 * filled up with them and doesn't grow. The reader finds the rest in the rows.
 */
export async function showHistory(
  { store, messages, shown }: Pick<Showing, 'store' | 'shown'> & { messages: StoredMessages },
  conversationId: string,
  ids: string[],
) {
  if (!ids.length || (!shown.isOpen(conversationId) && !store.getState().messages[conversationId]?.length)) return;
  const rows = await messages.getMessagesByIds(ids, conversationId);
  const { setMessages, setHasMoreMessages } = store.getState();
  setMessages(conversationId, (window) => mergeMessages(window, rows).slice(0, Math.max(WINDOW, window.length)));
  setHasMoreMessages(conversationId, true);
}
