import type { ChatConversation } from '@/chat/chat-message';
import { mayWrite } from '@/chat/may-write';

/** Whether somebody reads in a group without being allowed to write there. */
export function onlyReads(conversation: ChatConversation, userId: string | undefined): boolean {
  const own = conversation.participants?.find((participant) => participant.userId === userId);
  // In a group that was just made the maker's own role comes a moment later.
  const isKnown = own && (!own.roleId || own.conversationRole);
  return Boolean(isKnown) && !mayWrite(conversation, own);
}
