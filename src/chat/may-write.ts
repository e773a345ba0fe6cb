import type { ChatConversation, ChatParticipant } from './chat-message';
import { hasAdminRole } from './roles';

type Own = ChatParticipant | null | undefined;

/** Somebody wrote to the person who isn't among their contacts, and they haven't answered yet. */
export const isRequest = ({ type }: ChatConversation, own: Own) => type === 'direct' && own?.status === 'pending';

/** Somebody has added the person again to a group that they had left. Until they accept they are out of it. */
export const isAskedBack = ({ type }: Pick<ChatConversation, 'type'>, own: Pick<ChatParticipant, 'status'> | null | undefined) =>
  type !== 'direct' && own?.status === 'pending';

export const ownPlace = ({ participants }: ChatConversation, userId: string | undefined) =>
  participants?.find((participant) => participant.userId === userId);

export const isRequestTo = (conversation: ChatConversation, userId: string | undefined) =>
  isRequest(conversation, ownPlace(conversation, userId));

/** Whether the person has blocked the other one of a direct conversation. */
export const isBlocked = ({ type, participants }: ChatConversation) =>
  type === 'direct' && Boolean(participants?.some(({ contact }) => contact?.isBlocked));

/**
 * Whether somebody may write in a conversation: in a group whose members may not, only its admins do. A request is answered before
 * anything else, and nobody writes to whom they have blocked.
 */
export const mayWrite = (conversation: ChatConversation, own: Own) =>
  conversation.type === 'direct'
    ? !isRequest(conversation, own) && !isBlocked(conversation)
    : !isAskedBack(conversation, own) && (conversation.canSendMessages !== false || hasAdminRole(own));

/** Whether somebody reads in a conversation without being allowed to write there. */
export function onlyReads(conversation: ChatConversation, userId: string | undefined): boolean {
  const own = ownPlace(conversation, userId);
  // In a group that was just made the maker's own role comes a moment later.
  const isKnown = own && (!own.roleId || own.conversationRole);
  return Boolean(isKnown) && !mayWrite(conversation, own);
}
