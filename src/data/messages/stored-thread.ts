import type { WatchableQuery } from '../watched-query';
import type { StoredMessages } from './stored-messages';

type Thread = NonNullable<Awaited<ReturnType<StoredMessages['getThread']>>>;

/** A thread as the device has it; null when its first message isn't there. */
export const storedThread = (messages: StoredMessages, conversationId: string, threadId: string): WatchableQuery<Thread | null> => ({
  toSQL: () => ({ sql: 'SELECT id FROM messages WHERE conversation_id = ?', params: [conversationId] }),
  execute: () => messages.getThread(conversationId, threadId),
});
