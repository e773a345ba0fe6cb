import type { AttachmentMetadata } from '@/data/schema/attachment-metadata';
import type { Conversation, ConversationParticipant, ConversationRole } from '@/data/schema/conversations';
import type { Message, MessageLink, MessageMedia, MessageReaction, MessageReadReceipt } from '@/data/schema/messages';
import type { Contact } from '@/data/schema/people';

/** A message as screens and the chat store hold it: the row with its lists. */
export type ChatMessage = Message & {
  readReceipts?: MessageReadReceipt[];
  reactions?: MessageReaction[];
  media?: MessageMedia[];
  links?: MessageLink[];
};

export type ChatParticipant = ConversationParticipant & { contact?: Contact | null; conversationRole?: ConversationRole | null };

/** A conversation with its people and its newest message. */
export type ChatConversation = Conversation & { participants?: ChatParticipant[]; lastMessage?: ChatMessage | null };

/** Nobody who writes one can attach more, and of what comes no more is taken in. */
export const MOST_ATTACHMENTS = 100;

/** Some twenty pages. Nobody can write a longer text, and of one that comes no more is taken in. */
export const LONGEST_TEXT = 50_000;

/** One person can give a message so many different ones; of more than that no more are shown. */
export const MOST_REACTIONS = 20;

/** One attachment, as composers and payloads carry it; its stored form is the `MessageMedia` row. */
export type ChatMedia = Pick<MessageMedia, 'id' | 'name' | 'type' | 'size'> & {
  url?: string | null;
  status?: 'pending' | 'uploading' | 'uploaded' | null;
  metadata?: AttachmentMetadata | null;
};
