import type { ChatMedia, ChatMessage } from './chat-message';
import { type OwnFields, ownFields } from './message-kinds';

/** What goes out again when a message is forwarded. */
export type ForwardContext = Pick<ChatMessage, 'type'> &
  Pick<Partial<ChatMessage>, 'content'> &
  OwnFields & {
    media: ChatMedia[];
    /** how often it was forwarded, this time included */
    forwardCount: number;
  };

/** All of a message, or one of its attachments alone. */
export function forwardContextOf(message: ChatMessage, mediaId?: string): ForwardContext {
  const { type, content, media } = message;
  const forwardCount = (message.forwardCount || 0) + 1;
  if (mediaId) return { type: 'media', media: (media ?? []).filter(({ id }) => id === mediaId), forwardCount };
  const items = (media ?? []).map(({ id, name, url, type, size, metadata }) => ({ id, name, url: url ?? '', type, size, metadata }));
  return { type, content, ...ownFields(message), media: items, forwardCount };
}
