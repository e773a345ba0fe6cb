import type { ChatConversation, ChatParticipant } from './chat-message';
import { hasAdminRole, isRoleKnown } from './roles';

type Own = ChatParticipant | null | undefined;

/** Somebody wrote to the person who isn't among their contacts, and they haven't answered yet. */
export const isRequest = ({ type }: ChatConversation, own: Own) => type === 'direct' && own?.status === 'pending';

/** Somebody has added the person again to a group that they had left. Until they accept they are out of it. */
export const isAskedBack = ({ type }: Pick<ChatConversation, 'type'>, own: Pick<ChatParticipant, 'status'> | null | undefined) =>
  type !== 'direct' && own?.status === 'pending';

export const ownPlace = ({ participants }: ChatConversation, userId: string | undefined) =>
  participants?.find((participant) => participant.userId === userId);

/** Whether the person has blocked the other one of a direct conversation. */
export const isBlocked = ({ type, participants }: ChatConversation) =>
  type === 'direct' && Boolean(participants?.some(({ contact }) => contact?.isBlocked));

/** Whether somebody only has what they got until they left or were removed. Who was asked back is out until they accept. */
export const isOut = (conversation: Pick<ChatConversation, 'type'>, own: Pick<ChatParticipant, 'status'> | null | undefined) =>
  own?.status === 'left' || own?.status === 'deleted' || isAskedBack(conversation, own);

/**
 * Whether what somebody does in a conversation reaches the others, such as a reaction. A request is answered before anything else, and
 * nothing goes to whom they have blocked.
 */
export const takesPart = (conversation: ChatConversation, own: Own) =>
  !isOut(conversation, own) && !isRequest(conversation, own) && !isBlocked(conversation);

/** Whether somebody may write in a conversation: in a group whose members may not, only its admins do. */
export const mayWrite = (conversation: ChatConversation, own: Own) =>
  takesPart(conversation, own) && (conversation.type === 'direct' || conversation.canSendMessages !== false || hasAdminRole(own));

/** Whether anybody else is there to be called: not while the other one hasn't answered a request, nor once all others have left. */
export const hasCompany = ({ participants = [] }: ChatConversation, userId: string | undefined) =>
  participants.some((participant) => participant.userId !== userId && participant.status === 'active');

/** Whether somebody reads in a conversation without being allowed to write there. */
export function onlyReads(conversation: ChatConversation, userId: string | undefined): boolean {
  const own = ownPlace(conversation, userId);
  // In a group that was just made the maker's own role comes a moment later.
  return own !== undefined && isRoleKnown(own) && !mayWrite(conversation, own);
}
