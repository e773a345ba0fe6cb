import type { ChatMedia, ChatMessage } from '@/chat/chat-message';
import type { ForwardContext } from '@/chat/forward-context';
import { type OwnFields, ownFields } from '@/chat/message-kinds';
import { dateAfter } from '@/chat/message-order';
import type { ComposerReplyContext } from '@/chat/store/chat-state';
import { messageRows } from '@/data/messages/message-rows';
import type { Message, MessageMedia, MessageType } from '@/data/schema/messages';
import { newId } from '@/platform/basics/ids';
import { isRecord } from '@/platform/basics/is-record';
import { isLocalAddress } from '@/platform/disk/file-address';
import { orderedId } from '@/platform/storage/ordered-id';
import { isGif } from '../media/attachment-address';

export type MessageSendMetadata = {
  /** The message goes out again: what its composer holds of it takes the place of text and attachments. */
  isForward?: boolean;
  composerKey?: string;
  /** one of a message to several conversations */
  isMultiSend?: boolean;
  originalComposerKey?: string;
  /** what is stored with the message */
  messageMetadata?: Record<string, unknown>;
};

/** What only its kind carries stands beside the rest, under the names that it is stored by. */
export type SendMessageInput = OwnFields & {
  /** made up when it is missing */
  id?: string;
  conversationId: string;
  content?: string;
  type: MessageType;
  replyInfo?: ComposerReplyContext | null;
  media?: ChatMedia[];
  metadata?: MessageSendMetadata;
  /** the message that goes out again, when its composer doesn't hold it any more */
  forwarded?: ForwardContext;
  /** the message without which this one makes no sense: it leaves first, however long its attachments take */
  follows?: string;
};

/** A new message with its attachments; nobody has answered it yet. */
export type OutgoingMessage = Message & { media: MessageMedia[]; readReceipts: []; reactions: []; links: [] };

export function extractPersistableMessageMetadata(metadata: MessageSendMetadata = {}): Record<string, unknown> {
  const { isForward, composerKey, isMultiSend, originalComposerKey, messageMetadata, ...rest } = metadata;
  return isRecord(messageMetadata) ? { ...messageMetadata } : rest;
}

/** Files are found by what their metadata says. Only a GIF is somewhere that everybody can reach. */
export const withoutFileAddress = <Item extends Pick<ChatMedia, 'url' | 'metadata'>>(item: Item) => ({
  ...item,
  url: (isGif(item) && item.url) || '',
});

function stableNameOf({ id, name, type, metadata }: ChatMedia): string {
  const [, extension] = /\.([^.]+)$/.exec(name) ?? [];
  return (metadata?.stableFileName as string) || `${id}.${extension?.toLowerCase() ?? (type.startsWith('video/') ? 'mp4' : 'jpg')}`;
}

/** Who forwards a file sends it anew, under a key of its own: the first sender's key is for the first readers. */
const forwardedCopy = (item: ChatMedia): ChatMedia => {
  if (isGif(item)) return item;
  const { isReceiverDownload, receiverFilename, thumbnailPath, ...metadata } = item.metadata ?? {};
  const originalUri = isLocalAddress(item.url) ? item.url : undefined;
  return { ...item, status: 'pending', metadata: { ...metadata, isForwarded: true, originalUri } };
};

/** The message as it is stored and shown before anybody is asked anything. */
export function newMessage(
  { conversationId, content, type, replyInfo, media, metadata, ...input }: SendMessageInput,
  { userId, deviceId }: { userId: string; deviceId: string },
  /** the newest message that the writer has seen */
  newestSeen?: ChatMessage,
  forwarded?: ForwardContext | null,
): OutgoingMessage {
  const now = dateAfter(newestSeen);
  const isForward = metadata?.isForward === true;
  const row = messageRows.complete({
    id: input.id ?? orderedId(),
    type,
    conversationId,
    senderId: userId,
    senderDeviceId: deviceId,
    content: forwarded ? (forwarded.content ?? null) : content?.trim() || null,
    replyToMessageId: replyInfo?.replyToMessageId || null,
    replyPreview: replyInfo?.replyPreview || null,
    replySenderName: replyInfo?.replySenderName || null,
    replyMedia: replyInfo?.replyMedia?.map(withoutFileAddress) ?? [],
    replyMediaIndex: replyInfo?.replyMediaIndex ?? -1,
    forwardCount: isForward ? (forwarded?.forwardCount ?? 1) : 0,
    ...ownFields({ type, ...input }),
    metadata: { ...extractPersistableMessageMetadata(metadata), ...(input.follows && { follows: input.follows }) },
    createdAt: now,
    updatedAt: now,
    statusUpdatedAt: now,
    status: 'sending',
  });
  const items = forwarded?.media ?? media ?? [];
  const attachments = (isForward ? items.map(forwardedCopy) : items).map((item) => ({
    id: newId(),
    messageId: row.id,
    conversationId,
    name: item.name,
    url: item.url ?? '',
    type: item.type,
    size: item.size || 0,
    status: item.status ?? null,
    metadata: { ...item.metadata, clientId: item.id, stableFileName: stableNameOf(item) },
    createdAt: now,
  }));
  return { ...row, media: attachments, readReceipts: [], reactions: [], links: [] };
}
