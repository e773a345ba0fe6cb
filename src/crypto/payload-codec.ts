import type { Message, MessageMedia, MessageType } from '@/data/schema/messages';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { E2EError, type E2EErrorCode, getE2EErrorCode } from './e2e-error';
import type { EncryptedMessage, EncryptionService, RecipientCiphertext } from './sessions/encryption-service';
import type { Keep } from './sessions/open-together';
import { ProtocolError } from './signal/protocol-error';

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
/** What an envelope says of its message in clear text. */
export type MessageMeta = Pick<Message, 'id' | 'conversationId' | 'senderId' | 'senderDeviceId' | 'createdAt'> &
  Partial<Pick<Message, 'replyToMessageId' | 'forwardCount'>>;
/** An entry as it arrives. Its kind is whatever the sender wrote there. */
type ReceivedEntry = Omit<RecipientCiphertext, 'messageType'> & { messageType: string };
export type ReceivedEnvelope = MessageMeta & { recipients?: ReceivedEntry[] | null };
export type ReceivedMessage = ReturnType<typeof buildMessageFromPlaintextPayload>;
export type DecryptedEnvelope =
  | { success: true; message: ReceivedMessage; receivedMessageType: string }
  | {
      success: false;
      error: string;
      errorCode?: E2EErrorCode;
      receivedMessageType?: string;
      /** It was decrypted, but is no message for this place. */
      wasOpened?: boolean;
    };

export function messageToPlaintext(message: Outgoing): PlaintextPayload {
  const { locationData } = message;
  return {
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
    metadata: message.metadata,
    conversationId: message.conversationId,
    id: message.id,
  };
}

type MessageRef = { id?: string; conversationId?: string };

/** What is said around a text is anybody's claim: it can't put the text into another conversation, or in another message's place. */
export const isMeantFor = (written: MessageRef, { id, conversationId }: MessageRef) =>
  (written.id ?? id) === id && (written.conversationId ?? conversationId) === conversationId;

/** The local message with all its lists, as it is when it has just arrived. Fails for one that was written for another place. */
export function buildMessageFromPlaintextPayload(payload: PlaintextPayload, meta: MessageMeta) {
  if (!isMeantFor(payload, meta) || payload.editedAt)
    throw new E2EError(`Message ${meta.id} was written for another place`, 'DECRYPTION_FAILED');
  const { id, conversationId, senderId, senderDeviceId, createdAt } = meta;
  const { locationData, correctedAt } = payload;
  return {
    id,
    conversationId,
    senderId,
    senderDeviceId,
    content: payload.content,
    type: payload.type,
    status: 'delivered' as const,
    statusUpdatedAt: null,
    createdAt,
    updatedAt: correctedAt ?? createdAt,
    deliveredAt: null,
    readAt: null,
    // Whoever names the message also says what it answers; of older clients only the envelope may.
    replyToMessageId: payload.replyTo || (payload.id ? null : meta.replyToMessageId) || null,
    replyPreview: payload.replyPreview || null,
    replySenderName: payload.replySenderName || null,
    replyMedia: payload.replyMedia ?? [],
    replyMediaIndex: payload.replyMediaIndex ?? null,
    forwardCount: meta.forwardCount || 0,
    locationData: locationData
      ? {
          latitude: locationData.latitude,
          longitude: locationData.longitude,
          address: locationData.address,
          timestamp: clock.now(),
        }
      : null,
    locationType: locationData ? 'static' : null,
    mentions: payload.mentions ?? [],
    metadata: payload.metadata ?? {},
    media: (payload.media ?? []).map((attachment) => ({
      id: attachment.id,
      messageId: id,
      conversationId,
      name: attachment.name,
      url: attachment.url,
      type: attachment.type,
      size: attachment.size || 0,
      status: 'uploaded' as const,
      metadata: attachment.metadata ?? {},
      createdAt,
    })),
    readReceipts: [],
    reactions: [],
    links: [],
    replies: [],
    // Tells that the message was corrected, without its former texts.
    editHistory: correctedAt ? [{ content: '', editedAt: Date.parse(correctedAt) }] : [],
    isEdited: Boolean(correctedAt),
    deletedAt: null,
    isDeletedForAll: false,
    isPinned: false,
    pinnedAt: null,
    pinnedBy: null,
    retryCount: 0,
    threadInfo: null,
    writtenBy: payload.writtenBy,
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
  const payload: PlaintextPayload = { ...messageToPlaintext({ ...message, content }), editedAt };
  const { recipients } = await service.encryptMessage(payload, recipientUserId, message.conversationId, message.id);
  return { encryptionVersion: 1 as const, recipients };
}

const trimmed = (id: unknown) => String(id ?? '').trim();
const reason = (failure: unknown) => (failure instanceof Error ? failure.message : 'Decryption failed');
const devicesOf = (recipients: ReceivedEntry[]) => recipients.map(({ deviceId }) => deviceId).join(',');

/** Nobody has more devices; trying a thousand entries would hold the page up for seconds. */
const MOST_TRIED = 30;

/** This device's entry; without one those for the user, or else all: the sender may not know this device by its present id. */
function candidates(recipients: ReceivedEntry[], ourDeviceId: string, ourUserId: string) {
  const own = recipients.find(({ deviceId }) => trimmed(deviceId) === ourDeviceId);
  if (own) return { entries: [own], recover: true };
  const ours = ourUserId ? recipients.filter(({ userId }) => trimmed(userId) === ourUserId) : [];
  // That another device's entry doesn't open here is no sign of a broken session.
  return { entries: (ours.length > 0 ? ours : recipients).slice(0, MOST_TRIED), recover: false };
}

/** Never fails: what can't be read is an answer too. */
export async function decryptIncomingMessage(
  service: Pick<EncryptionService, 'decryptMessage'>,
  envelope: ReceivedEnvelope,
  deviceId: string,
  userId?: string,
  keep?: Keep<ReceivedMessage>,
): Promise<DecryptedEnvelope> {
  const { id, senderId } = envelope;
  const senderDeviceId = envelope.senderDeviceId ?? '';
  const ourDeviceId = trimmed(deviceId);
  const recipients = envelope.recipients ?? [];
  const { entries, recover } = candidates(recipients, ourDeviceId, trimmed(userId));
  const keepMessage = keep && ((payload: PlaintextPayload) => keep(buildMessageFromPlaintextPayload(payload, envelope)));
  let last: { failure: unknown; messageType: string } | undefined;
  let wasOpened = false;
  for (const entry of entries) {
    const { messageType } = entry;
    try {
      const { payload } = await service.decryptMessage<PlaintextPayload>(entry, senderId, senderDeviceId, { recover, keep: keepMessage });
      wasOpened = true;
      return { success: true, message: buildMessageFromPlaintextPayload(payload, envelope), receivedMessageType: messageType };
    } catch (failure) {
      last = { failure, messageType };
    }
  }
  if (last) {
    const { failure, messageType } = last;
    return {
      success: false,
      error: reason(failure),
      errorCode: getE2EErrorCode(failure),
      receivedMessageType: messageType,
      ...(wasOpened && { wasOpened }),
    };
  }
  log.warn(
    `[E2E] Missing recipient ciphertext for device ${ourDeviceId}.`,
    `message=${id}`,
    `sender=${senderId}:${senderDeviceId}`,
    `available=[${devicesOf(recipients)}]`,
  );
  return { success: false, error: `No ciphertext for our device (${ourDeviceId})` };
}

/** What the writer of an edit says of it. Older clients don't say when it was. */
export type EditedText = { content: string; editedAt?: string };

export async function decryptIncomingEdit(
  service: Pick<EncryptionService, 'decryptMessage'>,
  {
    senderId,
    senderDeviceId,
    recipients,
    ...place
  }: MessageRef & Pick<ReceivedEnvelope, 'senderId' | 'recipients'> & { senderDeviceId: string },
  deviceId: string,
  keep?: Keep<EditedText>,
): Promise<{ success: true; content: string } | UnreadEdit> {
  const entry = recipients?.find((candidate) => String(candidate.deviceId) === String(deviceId));
  if (!entry) {
    log.warn(
      `[E2E] Missing edit ciphertext for device ${deviceId}.`,
      `sender=${senderId}:${senderDeviceId}`,
      `available=[${devicesOf(recipients ?? [])}]`,
    );
    // An edit without any recipient would be no better if it were sent again.
    return { success: false, error: `No ciphertext for our device (${deviceId})`, why: recipients?.length ? 'not for here' : 'no edit' };
  }
  const checked = ({ correctedAt, editedAt = correctedAt, ...payload }: PlaintextPayload) => {
    if (!isMeantFor(payload, { ...payload, ...place })) throw new E2EError('The edit was written for another message', 'DECRYPTION_FAILED');
    // Handed over as an edit, the message's first text would undo what its writer has corrected.
    if ((payload.id || editedAt) && typeof editedAt !== 'string') throw new E2EError('A message is no edit', 'DECRYPTION_FAILED');
    return { content: payload.content, editedAt };
  };
  let wasOpened = false;
  try {
    const options = keep && { keep: (payload: PlaintextPayload) => keep(checked(payload)) };
    const { payload } = await service.decryptMessage<PlaintextPayload>(entry, senderId, senderDeviceId, options);
    wasOpened = true;
    return { success: true, content: checked(payload).content };
  } catch (failure) {
    const isOpen = wasOpened || failure instanceof SyntaxError;
    return { success: false, error: reason(failure), why: isOpen ? 'no edit' : isUndecipherable(failure) ? 'not for here' : 'later' };
  }
}

/** An edit that has nothing to say, one that its writer has to send again, or one that this device can't take in just now. */
type UnreadEdit = { success: false; error: string; why: 'no edit' | 'not for here' | 'later' };

/** Everything else is the fault of this device's storage, or of its connection. */
const isUndecipherable = (failure: unknown) => failure instanceof E2EError && failure.cause instanceof ProtocolError;

type Named = Record<string, unknown>;

/** Whether it is a direct message with an entry for each device. */
export const isEncryptedPayload = (payload: Named) =>
  Number(payload.encryptionVersion ?? payload.encryption_version) === 1 && Array.isArray(payload.recipients);

/** Whether the user wrote it on another device of theirs. @public */
export const isOwnSentMessageSync = (message: Named, userId: string, deviceId: string) =>
  (message.senderId ?? message.sender_id) === userId && (message.senderDeviceId ?? message.sender_device_id) !== deviceId;
