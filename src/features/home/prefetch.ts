import type { QueryClient } from '@tanstack/react-query';
import { serverConversation } from '@/api/queries/server-conversation';
import { mergeMessages } from '@/chat/merge-messages';
import type { ChatStore } from '@/chat/store/chat-store';
import type { StoredMessages } from '@/data/messages/stored-messages';

const NEWEST = 20;

/** What a conversation needs to show itself, fetched while the finger is still down. Nobody waits for it. */
export const createPrefetchConversation = (queryClient: QueryClient) => (conversationId: string) =>
  void queryClient.prefetchQuery(serverConversation(conversationId));

/** Ends once the newest messages on the device are in the conversation's window. */
export const createPrefetchMessages =
  (messagesRepo: Pick<StoredMessages, 'getMessagesByConversation'>, setMessages: ChatStore['setMessages']) =>
  async (conversationId: string) => {
    const newest = await messagesRepo.getMessagesByConversation(conversationId, NEWEST);
    if (newest.length) setMessages(conversationId, (window) => mergeMessages(window, newest));
  };
