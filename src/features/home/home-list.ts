import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import { isListed } from '@/chat/is-listed';
import { timeOf } from '@/chat/message-order';
import type { MessageWithRelations } from '@/data/messages/message-reader';
import type { ConversationHit } from '@/data/search/conversation-search';
import type { SectionKey } from '@/data/search/match-strength';
import { compareNames } from '@/platform/basics/compare-names';
import { perObject } from '@/platform/basics/stable-list';
import { askedAt } from './derive-row';
import type { ConversationWithNotifications } from './home-conversations';

type Item = ConversationWithNotifications;

export const ownParticipant = (item: ChatConversation, userId: string | undefined) =>
  item.participants?.find((participant) => participant.userId === userId);

/** What the person has put away, or has left. */
export const isInArchive = (item: ChatConversation, userId: string | undefined) => isListed(item, userId ?? '', 'archived');

/** A conversation without messages stands where the person came to it. A notice, as of a pin, counts as it does for the time in its row. */
function newsAt(item: Item, userId?: string) {
  const own = ownParticipant(item, userId);
  const noticedAt = (item.latestNotification?.messageTimestamp ?? 0) * 1000;
  return askedAt(item, own) ?? Math.max(timeOf(item.lastMessage?.createdAt ?? own?.joinedAt), noticedAt);
}

export const byNewestMessage = (items: Item[], userId?: string) =>
  items
    .map((item) => ({ item, at: newsAt(item, userId) }))
    .sort((a, b) => b.at - a.at)
    .map(({ item }) => item);

/** Pinned conversations come first, by name so that they keep their places; the others by their newest message. */
export function sortHomeList(items: Item[], userId: string | undefined): Item[] {
  const isPinned = (item: Item) => Boolean(ownParticipant(item, userId)?.isPinned);
  const pinned = items.filter(isPinned).sort((a, b) => compareNames(a.name, b.name));
  return [
    ...pinned,
    ...byNewestMessage(
      items.filter((item) => !isPinned(item)),
      userId,
    ),
  ];
}

/** What a line of the home list shows, or of its search. */
export type HomeSearchListItem =
  | { type: 'section_header'; id: string; title: string }
  | { type: 'conversation'; id: string; conversation: Item }
  | { type: 'message'; id: string; message: ChatMessage; conversation: Item };

/** Entries of unchanged conversations stay the same objects, so that the list skips their rows. */
export const conversationEntry = perObject(
  (conversation: Item): HomeSearchListItem => ({ type: 'conversation', id: conversation.id, conversation }),
);

type Hits = {
  conversationResults: ConversationHit[];
  messageResults: MessageWithRelations[];
  orderedSections: SectionKey[];
};

const titles = { conversations: 'Conversations', messages: 'Messages' };

/** The hits under their headings, the better matching kind first. Each shows the conversation as the home list knows it. */
export function buildSearchList({ conversationResults, messageResults, orderedSections }: Hits, byId: Map<string, Item>) {
  const entries: Record<keyof typeof titles, HomeSearchListItem[]> = {
    conversations: conversationResults.flatMap(({ id }) => {
      const conversation = byId.get(id);
      return conversation ? { type: 'conversation', id: `conversation_${id}`, conversation } : [];
    }),
    messages: messageResults.flatMap((message) => {
      const conversation = byId.get(message.conversationId);
      return conversation ? { type: 'message', id: `message_${message.id}`, message, conversation } : [];
    }),
  };
  const sections: readonly (keyof typeof titles)[] = orderedSections.length ? orderedSections : ['conversations', 'messages'];
  return sections.flatMap((name): HomeSearchListItem[] =>
    entries[name].length ? [{ type: 'section_header', id: `header_${name}`, title: titles[name] }, ...entries[name]] : [],
  );
}
