import type { ChatConversation } from '@/chat/chat-message';
import { isListed } from '@/chat/is-listed';
import { onlyReads } from '@/chat/may-write';
import { firstSign, getConversationName } from '@/chat/people-names';
import { foldText } from '@/data/search/folding';

type Reader = { userId: string; excludedId?: string };
type Options = Reader & { search: string };

const isOffered = (conversation: ChatConversation, { userId, excludedId }: Reader) =>
  conversation.id !== excludedId && isListed(conversation, userId, 'all') && !onlyReads(conversation, userId);

/** Those of the picked that can still be written to: somebody may have been removed from a group meanwhile, and no longer sees it here. */
export function stillOffered(picked: ChatConversation[], conversations: ChatConversation[], reader: Reader) {
  const offered = new Set(conversations.flatMap((conversation) => (isOffered(conversation, reader) ? [conversation.id] : [])));
  const left = picked.filter(({ id }) => offered.has(id));
  return left.length < picked.length ? left : picked;
}

/** The conversations that something can be sent to, under the first signs of their names. */
export function pickerSections(conversations: ChatConversation[], { search, ...reader }: Options) {
  const sought = foldText(search.trim());
  const sections = new Map<string, ChatConversation[]>();
  for (const conversation of conversations) {
    const name = getConversationName(conversation, reader.userId) ?? '';
    if (!isOffered(conversation, reader) || !foldText(name).includes(sought)) continue;
    const title = firstSign(name) || '#';
    sections.set(title, [...(sections.get(title) ?? []), conversation]);
  }
  return [...sections].map(([title, data]) => ({ title, data })).sort((a, b) => (a.title < b.title ? -1 : 1));
}
