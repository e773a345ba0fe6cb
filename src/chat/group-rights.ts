import type { ChatConversation, ChatParticipant } from './chat-message';
import { isAskedBack } from './may-write';
import { hasAdminRole } from './roles';

type Own = ChatParticipant | null | undefined;
export type GroupRight =
  | 'canEditGroupSettings'
  | 'canAddMembers'
  | 'canSendMedia'
  | 'canSendPhotos'
  | 'canSendVideoMessages'
  | 'canSendFiles'
  | 'canSendVoiceMessages';

/** Whether somebody may do something in a group: what isn't forbidden to its members, admins everything, and who has left nothing. */
export const mayInGroup = (conversation: ChatConversation, own: Own, ...rights: GroupRight[]) =>
  own?.status !== 'left' &&
  !isAskedBack(conversation, own) &&
  (hasAdminRole(own) || rights.every((right) => conversation[right] !== false));
