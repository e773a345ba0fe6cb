import type { ChatConversation } from './chat-message';

/** Any other text filters nothing beyond membership. */
export type ConversationFilter = 'active' | 'archived' | 'pending' | 'with-archive' | (string & {});

/**
 * A group that somebody hasn't joined yet isn't shown to them; a direct conversation is, as a request. What they left stays in the archive,
 * but not a request that they turned down: they never joined it.
 */
export function isListed({ type, participants }: ChatConversation, userId: string, filter: ConversationFilter): boolean {
  const own = participants?.find((participant) => participant.userId === userId);
  if (own?.status === 'left') return own.joinedAt !== null && (filter === 'archived' || filter === 'with-archive');
  if (own?.status !== 'active' && !(own?.status === 'pending' && type === 'direct')) return false;
  if (filter === 'active') return !own.isArchived;
  if (filter === 'archived') return own.isArchived === true;
  if (filter === 'pending') return own.status === 'pending';
  return true;
}
