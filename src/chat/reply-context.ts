import type { ChatConversation, ChatMessage } from './chat-message';
import type { ComposerReplyContext } from './chat-state';
import { getParticipantDisplayName } from './people-names';

/** What an answer to the message carries of it. Only a GIF is somewhere that everybody can reach. */
export function replyContextOf(message: ChatMessage, conversation: ChatConversation, replyMediaIndex = 0): ComposerReplyContext {
  const { id, senderId, locationData, content, media = [] } = message;
  return {
    replyToMessageId: id,
    replySenderName: getParticipantDisplayName(conversation.participants?.find(({ userId }) => userId === senderId)),
    replyPreview: locationData ? 'Location' : (content ?? ''),
    replyMedia: media.map((item) => ({ ...item, url: item.metadata?.isGif ? (item.url ?? '') : '' })),
    replyMediaIndex,
  };
}
