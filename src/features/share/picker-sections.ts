import type { ChatConversation } from '@/chat/chat-message';
import { isListed } from '@/chat/is-listed';
import { onlyReads } from '@/chat/may-write';
import { firstSign, getConversationName } from '@/chat/people-names';
import { foldText } from '@/data/search/folding';

type Options = { userId: string; search: string; excludedId?: string };

/** The conversations that something can be sent to, under the first signs of their names. */
export function pickerSections(conversations: ChatConversation[], { userId, search, excludedId }: Options) {
  const sought = foldText(search.trim());
  const sections = new Map<string, ChatConversation[]>();
  for (const conversation of conversations) {
    const name = getConversationName(conversation, userId) ?? '';
    const isOffered = conversation.id !== excludedId && isListed(conversation, userId, 'all') && !onlyReads(conversation, userId);
    if (!isOffered || !foldText(name).includes(sought)) continue;
    const title = firstSign(name) || '#';
    sections.set(title, [...(sections.get(title) ?? []), conversation]);
  }
  return [...sections].map(([title, data]) => ({ title, data })).sort((a, b) => (a.title < b.title ? -1 : 1));
}
