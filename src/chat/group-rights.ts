import type { ChatConversation, ChatParticipant } from './chat-message';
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

/** Whether somebody may do something in a group: what isn't forbidden to its members, and admins everything. */
export const mayInGroup = (conversation: ChatConversation, own: Own, ...rights: GroupRight[]) =>
  hasAdminRole(own) || rights.every((right) => conversation[right] !== false);
