import type { ChatMessage } from '@/chat/chat-message';
import { mergeMessages } from '@/chat/merge-messages';
import { WINDOW } from '@/chat/message-actions';
import type { OwnDevice } from './own-device';

/** Lays what was stored over a message on the screen, when it is there. */
export function showChange(
  { store }: Pick<OwnDevice, 'store'>,
  { id, conversationId }: Pick<ChatMessage, 'id' | 'conversationId'>,
  changes: Partial<ChatMessage>,
) {
  const { messages, setMessage } = store.getState();
  if (messages[conversationId]?.some((message) => message.id === id)) setMessage(conversationId, id, changes);
}

/**
 * Shows stored messages in the window of their conversation. A window that nobody has opened stays empty: it is filled from the rows
 * when somebody does. One that is closed again is kept in step, but doesn't grow.
 */
export function showMessages({ store }: OwnDevice, conversationId: string, messages: ChatMessage[], isOpen: boolean) {
  const { messages: windows, setMessages } = store.getState();
  if (!messages.length || (!isOpen && !windows[conversationId]?.length)) return;
  setMessages(conversationId, (window) => {
    const merged = mergeMessages(window, messages);
    return isOpen ? merged : merged.slice(0, Math.max(WINDOW, window.length));
  });
}
