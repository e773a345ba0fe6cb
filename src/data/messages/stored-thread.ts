import type { WatchableQuery } from '../watched-query';
import type { MessageRepository } from './message-repository';

type Thread = NonNullable<Awaited<ReturnType<MessageRepository['getThread']>>>;

/** A thread as the device has it; null when its first message isn't there. */
export const storedThread = (messages: MessageRepository, conversationId: string, threadId: string): WatchableQuery<Thread | null> => ({
  toSQL: () => ({ sql: 'SELECT id FROM messages WHERE conversation_id = ?', params: [conversationId] }),
  execute: () => messages.getThread(conversationId, threadId),
});
