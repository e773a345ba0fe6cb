import type { ChatConversation, ChatParticipant } from './chat-message';
import { hasAdminRole } from './roles';

/** Whether somebody may write in a conversation: in a group whose members may not, only its admins do. */
export const mayWrite = ({ type, canSendMessages }: ChatConversation, ownParticipant: ChatParticipant | null | undefined) =>
  type === 'direct' || canSendMessages !== false || hasAdminRole(ownParticipant);
