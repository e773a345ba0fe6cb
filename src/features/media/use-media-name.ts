import type { ChatMessage } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import { getParticipantName } from '@/chat/people-names';
import { useActiveConversation, useUser } from '@/chat/store/chat-store';
import type { MessageMedia } from '@/data/schema/messages';
import { isGif } from '@/messaging/media/attachment-address';

const KINDS: Record<string, string> = { image: 'Photo', video: 'Video' };

/** What a screen reader says of an attachment. A picture's file has a name that tells nobody anything. */
export function useMediaName() {
  const conversation = useActiveConversation();
  const userId = useUser()?.id;
  return ({ senderId }: ChatMessage, item: MessageMedia) => {
    const kind = isGif(item) ? 'GIF' : KINDS[fileTypeOf(item)];
    return kind ? `${kind} from ${senderId === userId ? 'you' : getParticipantName(conversation, senderId)}` : item.name;
  };
}
