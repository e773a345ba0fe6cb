import type { ChatMedia, ChatMessage } from './chat-message';

/** What goes out again when a message is forwarded. */
export type ForwardContext = Pick<Partial<ChatMessage>, 'content' | 'locationType' | 'locationData'> & {
  media: ChatMedia[];
  /** how often it was forwarded, this time included */
  forwardCount: number;
};

/** All of a message, or one of its attachments alone. */
export function forwardContextOf(message: ChatMessage, mediaId?: string): ForwardContext {
  const { content, locationType, locationData, media } = message;
  const forwardCount = (message.forwardCount || 0) + 1;
  if (mediaId) return { media: (media ?? []).filter(({ id }) => id === mediaId), forwardCount };
  const items = (media ?? []).map(({ id, name, url, type, size, metadata }) => ({ id, name, url: url ?? '', type, size, metadata }));
  return { content, locationType, locationData, media: items, forwardCount };
}
