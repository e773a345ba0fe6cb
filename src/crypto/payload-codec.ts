import type { Message, MessageMedia, MessageType } from '@/data/schema/messages';
import type { EncryptedMessage, EncryptionService, RecipientCiphertext } from './sessions/encryption-service';

type Attachment = Pick<MessageMedia, 'id' | 'name' | 'type' | 'size' | 'metadata'> & { url: string };
type Location = { latitude: number; longitude: number; address?: string };

/** What travels encrypted. Peers rely on the names; a member without a value is left out, null is sent as null. */
export type PlaintextPayload = {
  content: string;
  type: MessageType;
  mentions?: Message['mentions'];
  replyTo?: string;
  replyPreview?: string;
  replySenderName?: string;
  replyMedia?: Message['replyMedia'];
  replyMediaIndex?: number;
  media?: Attachment[];
  locationData?: Location;
  /** What else only its kind carries. */
  details?: Message['details'];
  metadata?: Message['metadata'];
  /** Where the writer put it. Older clients don't say. */
  conversationId?: string;
  id?: string;
  /** Only of a new text for an older message: when it was written decides which one stays. */
  editedAt?: string;
  /** Only of a message that is sent again: when its text was corrected last. */
  correctedAt?: string;
  /** Only of somebody else's message that one of the reader's own devices hands on. */
  writtenBy?: Writer;
};
export type Writer = { senderId: string; senderDeviceId?: string };

/**
 * What a device that passes a message on has to know. It lies in the message's metadata and travels with them, into histories and backups, too.
 * Both name identities by their fingerprints.
 */
export type Passage = {
  /** Those of the writer's devices that the text came from or through. This device's own texts have none. */
  hands?: string[];
  /** The only ones that may have it, but for devices that the person has agreed to. */
  readers?: string[];
};

const names = (value: unknown) => (Array.isArray(value) ? value.filter((name) => typeof name === 'string') : undefined);
export const passageOf = (metadata: unknown): Passage => {
  const { hands, readers } = (metadata ?? {}) as Record<string, unknown>;
  return { hands: names(hands), readers: names(readers) };
};

/** A direct message as it is pushed: the outer names in snake case, those of the entries in camel case. */
export type DirectEnvelope = {
  message: {
    id: string;
    conversation_id: string;
    type: MessageType;
    encryption_version: 1;
    recipients: RecipientCiphertext[];
    created_at: string;
    sender_id: string;
    sender_device_id: string;
    reply_to_message_id?: string;
    forward_count?: number;
  };
};

type Outgoing = Message & { media?: (Omit<MessageMedia, 'url'> & { url?: string | null })[] | null };
export function messageToPlaintext(stored: Outgoing): PlaintextPayload {
  // What this version doesn't know is handed on as it came. What was said around it was for this device.
  const { writtenBy, isForVerified, correctedAt, editedAt, ...asItCame } = (stored.type === 'unknown' && stored.details) || {};
  const message: Outgoing = stored.type === 'unknown' ? { ...stored, details: null, ...asItCame } : stored;
  const { locationData } = message;
  return {
    ...asItCame,
    content: message.content || '',
    type: message.type,
    mentions: message.mentions,
    replyTo: message.replyToMessageId || undefined,
    replyPreview: message.replyPreview || undefined,
    replySenderName: message.replySenderName || undefined,
    replyMedia: message.replyMedia ?? undefined,
    replyMediaIndex: message.replyMediaIndex ?? undefined,
    media: message.media?.map(({ id, name, url, type, size, metadata }) => ({ id, name, url: url || '', type, size, metadata })),
    locationData: locationData
      ? {
          latitude: locationData.latitude as number,
          longitude: locationData.longitude as number,
          address: (locationData.address as string) || undefined,
        }
      : undefined,
    details: message.details ?? undefined,
    metadata: message.metadata,
    conversationId: message.conversationId,
    id: message.id,
  };
}

export async function createEncryptedPayload(
  service: Pick<EncryptionService, 'encryptMessage'>,
  message: Outgoing,
  recipientUserId: string,
): Promise<DirectEnvelope> {
  const { id, conversationId } = message;
  return directEnvelope(message, await service.encryptMessage(messageToPlaintext(message), recipientUserId, conversationId, id));
}

/** Several messages of one conversation, in the order in which they will leave. */
export async function createEncryptedPayloads(
  service: Pick<EncryptionService, 'encryptMessages'>,
  messages: Outgoing[],
  conversationId: string,
  recipientUserId: string,
): Promise<DirectEnvelope[]> {
  const written = messages.map((message) => ({ payload: messageToPlaintext(message), messageId: message.id }));
  const encrypted = await service.encryptMessages(written, recipientUserId, conversationId);
  return messages.map((message, at) => directEnvelope(message, encrypted[at] as EncryptedMessage));
}

function directEnvelope(
  { id, conversationId, replyToMessageId, forwardCount, ...message }: Outgoing,
  encrypted: EncryptedMessage,
): DirectEnvelope {
  return {
    message: {
      id,
      conversation_id: conversationId,
      type: message.type,
      encryption_version: 1,
      recipients: encrypted.recipients,
      created_at: message.createdAt,
      sender_id: encrypted.senderId,
      sender_device_id: encrypted.senderDeviceId,
      ...(replyToMessageId && { reply_to_message_id: replyToMessageId }),
      ...(forwardCount && { forward_count: forwardCount }),
    },
  };
}

export async function createEncryptedEditPayload(
  service: Pick<EncryptionService, 'encryptMessage'>,
  message: Outgoing,
  recipientUserId: string,
  { content, editedAt }: { content: string; editedAt: string },
) {
  // The new text is this device's own, whoever has corrected it before.
  const metadata = { ...message.metadata, hands: undefined };
  const payload: PlaintextPayload = { ...messageToPlaintext({ ...message, metadata, content }), editedAt };
  const { recipients } = await service.encryptMessage(payload, recipientUserId, message.conversationId, message.id);
  return { encryptionVersion: 1 as const, recipients };
}

type Named = Record<string, unknown>;

/** Whether it is a direct message with an entry for each device. */
export const isEncryptedPayload = (payload: Named) =>
  Number(payload.encryptionVersion ?? payload.encryption_version) === 1 && Array.isArray(payload.recipients);

/** Whether the user wrote it on another device of theirs. @public */
export const isOwnSentMessageSync = (message: Named, userId: string, deviceId: string) =>
  (message.senderId ?? message.sender_id) === userId && (message.senderDeviceId ?? message.sender_device_id) !== deviceId;
