import type { ChatConversation } from './chat-message';

/** Any other text filters nothing beyond membership. */
export type ConversationFilter = 'active' | 'archived' | 'pending' | 'with-archive' | (string & {});

/**
 * What somebody hasn't answered yet is shown to them as a request. What they left stays in the archive, but not a request that they turned
 * down: they never joined it.
 */
export function isListed({ participants }: ChatConversation, userId: string, filter: ConversationFilter): boolean {
  const own = participants?.find((participant) => participant.userId === userId);
  if (own?.status === 'left') return own.joinedAt !== null && (filter === 'archived' || filter === 'with-archive');
  if (own?.status !== 'active' && own?.status !== 'pending') return false;
  if (filter === 'active') return !own.isArchived;
  if (filter === 'archived') return own.isArchived === true;
  if (filter === 'pending') return own.status === 'pending';
  return true;
}
