import { Platform } from 'react-native';
import type { ChatMessage } from '@/chat/chat-message';
import { fileTypeOf, getFileExtension } from '@/chat/file-types';
import { formatFileSize } from '@/chat/formats';
import { getParticipantName } from '@/chat/people-names';
import { useActiveConversation, useUser } from '@/chat/store/chat-store';
import type { MessageMedia } from '@/data/schema/messages';
import { isGif } from '@/messaging/media/attachment-address';

const KINDS: Record<string, string> = { image: 'Photo', video: 'Video' };

/** A file's kind and size, as they stand below its name. */
export const aboutFile = ({ name, size }: Pick<MessageMedia, 'name' | 'size'>) =>
  [getFileExtension(name).toUpperCase(), formatFileSize(size)].filter(Boolean).join(' • ');

/**
 * What a screen reader says of an attachment. A picture's file has a name that tells nobody anything. Of a document browsers read what
 * stands there, so that it can be called by that; phones would pause in the middle of its name.
 */
export function useMediaName() {
  const conversation = useActiveConversation();
  const userId = useUser()?.id;
  return ({ senderId }: ChatMessage, item: MessageMedia) => {
    const kind = isGif(item) ? 'GIF' : KINDS[fileTypeOf(item)];
    if (kind) return `${kind} from ${senderId === userId ? 'you' : getParticipantName(conversation, senderId)}`;
    return Platform.OS === 'web' ? undefined : [item.name, aboutFile(item)].join(', ');
  };
}
