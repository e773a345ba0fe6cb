import type { ChatConversation, ChatMessage } from './chat-message';
import { endEdit } from './editing';
import { kindOf } from './message-kinds';
import { getParticipantDisplayName } from './people-names';
import type { ComposerReplyContext } from './store/chat-state';
import type { ChatStoreApi } from './store/chat-store';

/** What an answer to the message carries of it. Only a GIF is somewhere that everybody can reach. */
export function replyContextOf(message: ChatMessage, conversation: ChatConversation, replyMediaIndex = 0): ComposerReplyContext {
  const { id, senderId, media = [] } = message;
  return {
    replyToMessageId: id,
    replySenderName: getParticipantDisplayName(conversation.participants?.find(({ userId }) => userId === senderId)),
    replyPreview: message.deletedAt ? '' : kindOf(message.type).quote(message),
    replyMedia: media.map((item) => ({ ...item, url: item.metadata?.isGif ? (item.url ?? '') : '' })),
    replyMediaIndex,
  };
}

/** What is written next answers the message. An edit that was open is given up. */
export function startReply(store: ChatStoreApi, message: ChatMessage, conversation: ChatConversation, replyMediaIndex?: number) {
  const { getComposerEditContext, setComposerReplyContext } = store.getState();
  if (getComposerEditContext(conversation.id)) endEdit(store, conversation.id);
  setComposerReplyContext(conversation.id, replyContextOf(message, conversation, replyMediaIndex));
}
