import type { ConversationFlag } from '@/data/schema/conversations';
import type { ChatConversation, ChatMedia, ChatParticipant } from './chat-message';
import { fileTypeOf } from './file-types';
import { ownPlace, takesPart } from './may-write';
import { MESSAGE_KINDS, type SpecialKind } from './message-kinds';
import { getConversationName } from './people-names';
import { hasAdminRole } from './roles';

type Own = ChatParticipant | null | undefined;

/** What is sent, by the right that it takes. */
const KINDS = {
  canSendMessages: 'messages',
  canSendPhotos: 'photos',
  canSendStickersGifs: 'GIFs',
  canSendMusic: 'music',
  canSendFiles: 'files',
  canSendVoiceMessages: 'voice messages',
  canSendVideoMessages: 'videos',
} as const;

export type SendingRight = keyof typeof KINDS;
export type GroupRight = Extract<ConversationFlag, `can${string}`>;

/** Whether somebody may do something in a group: what isn't forbidden to its members, admins everything, and who has left nothing. */
export const mayInGroup = (conversation: ChatConversation, own: Own, ...rights: GroupRight[]) =>
  takesPart(conversation, own) && (hasAdminRole(own) || rights.every((right) => conversation[right] !== false));

/** In a chat with a stranger a pin would tell them that their request was read. */
export function mayPin(conversation: ChatConversation, userId: string | undefined) {
  const own = ownPlace(conversation, userId);
  return conversation.type === 'direct' ? takesPart(conversation, own) : mayInGroup(conversation, own, 'canPinMessages');
}

/** A photo stays one, whichever way it comes: from the camera, as a file, or forwarded. */
function rightFor(item: Pick<ChatMedia, 'name' | 'type' | 'metadata'>): SendingRight {
  if (item.metadata?.isGif || item.type === 'image/gif') return 'canSendStickersGifs';
  const type = fileTypeOf(item);
  if (type === 'image') return 'canSendPhotos';
  if (type === 'video') return 'canSendVideoMessages';
  if (type === 'audio') return item.metadata?.waveform ? 'canSendVoiceMessages' : 'canSendMusic';
  return 'canSendFiles';
}

/** Why somebody can't send these attachments, or something of a special kind, to all of the conversations; nothing when they can. */
export function refusalOf(
  conversations: ChatConversation[],
  userId: string | undefined,
  items: ChatMedia[],
  special?: SpecialKind,
): string | undefined {
  const sentences = conversations.flatMap((conversation) => {
    if (conversation.type !== 'group') return [];
    const own = ownPlace(conversation, userId);
    const refused = items.map(rightFor).filter((right) => !mayInGroup(conversation, own, 'canSendMedia', right));
    if (special && !mayInGroup(conversation, own, MESSAGE_KINDS[special].right)) refused.push(MESSAGE_KINDS[special].right);
    const kinds = [...new Set(refused.map((right) => KINDS[right]))];
    return kinds.length ? `Only admins can send ${kinds.join(' and ')} in ${getConversationName(conversation, userId)}.` : [];
  });
  return sentences.join('\n') || undefined;
}
