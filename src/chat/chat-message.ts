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

/** Marks a message as the parent of a thread. */
export type ThreadInfo = { threadID: string; replyCount: number; lastReplyAt: string };

export type ChatParticipant = ConversationParticipant & { contact?: Contact | null; conversationRole?: ConversationRole | null };

/** A conversation with its people and its newest message. */
export type ChatConversation = Conversation & { participants?: ChatParticipant[]; lastMessage?: ChatMessage | null };

/** The composer takes no more attachments, and of a received message no more are kept. */
export const MOST_ATTACHMENTS = 100;

/** Some twenty pages. The composer takes no longer text, and a received one is cut. */
export const LONGEST_TEXT = 50_000;

/** How many different reactions one person can give to a message. Further ones aren't shown. */
export const MOST_REACTIONS = 20;

/** One attachment, as composers and payloads carry it; its stored form is the `MessageMedia` row. */
export type ChatMedia = Pick<MessageMedia, 'id' | 'name' | 'type' | 'size'> & {
  url?: string | null;
  status?: 'pending' | 'uploading' | 'uploaded' | null;
  metadata?: AttachmentMetadata | null;
};
