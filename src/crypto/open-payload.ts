import { isKnown } from '@/chat/message-kinds';
import type { Message } from '@/data/schema/messages';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { E2EError, type E2EErrorCode, getE2EErrorCode } from './e2e-error';
import { type Passage, type PlaintextPayload, passageOf } from './payload-codec';
import type { EncryptionService, RecipientCiphertext } from './sessions/encryption-service';
import type { Keep } from './sessions/open-together';
import { ProtocolError } from './signal/protocol-error';

/** What an envelope says of its message in clear text. */
export type MessageMeta = Pick<Message, 'id' | 'conversationId' | 'senderId' | 'senderDeviceId' | 'createdAt'> &
  Partial<Pick<Message, 'replyToMessageId' | 'forwardCount'>>;
/** An entry as it arrives. Its kind is whatever the sender wrote there. */
type ReceivedEntry = Omit<RecipientCiphertext, 'messageType'> & { messageType: string };
export type ReceivedEnvelope = MessageMeta & { recipients?: ReceivedEntry[] | null };
export type ReceivedMessage = ReturnType<typeof buildMessageFromPlaintextPayload>;
export type DecryptedEnvelope =
  | { success: true; message: ReceivedMessage; receivedMessageType: string; identity: string }
  | {
      success: false;
      error: string;
      errorCode?: E2EErrorCode;
      receivedMessageType?: string;
      /** It was decrypted, but is no message for this place. */
      wasOpened?: boolean;
    };

type MessageRef = { id?: string; conversationId?: string };

/** What is said around a text is anybody's claim: it can't put the text into another conversation, or in another message's place. */
export const isMeantFor = (written: MessageRef, { id, conversationId }: MessageRef) =>
  (written.id ?? id) === id && (written.conversationId ?? conversationId) === conversationId;

/** Who brings a text adds their own hand to those that they name, unless they hand on what somebody else has written. */
const handsOf = ({ metadata, writtenBy }: PlaintextPayload, identity?: string) => {
  const { hands = [] } = passageOf(metadata);
  return identity && !writtenBy ? [...new Set([...hands, identity])] : hands;
};

/** The local message with all its lists, as it is when it has just arrived. Fails for one that was written for another place. */
export function buildMessageFromPlaintextPayload(payload: PlaintextPayload, meta: MessageMeta, identity?: string) {
  if (!isMeantFor(payload, meta) || payload.editedAt)
    throw new E2EError(`Message ${meta.id} was written for another place`, 'DECRYPTION_FAILED');
  const { id, conversationId, senderId, senderDeviceId, createdAt } = meta;
  const { locationData, correctedAt, details } = payload;
  const message = {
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
    ...(details && { details }),
    mentions: payload.mentions ?? [],
    metadata: { ...payload.metadata, ...(identity && { hands: handsOf(payload, identity) }) },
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
  // Of a kind that only a later version knows, nobody here can say what belongs to it.
  return isKnown(payload.type ?? 'text') ? message : { ...payload, ...message };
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
  const keepMessage: Keep<PlaintextPayload> | undefined =
    keep && ((payload, identity) => keep(buildMessageFromPlaintextPayload(payload, envelope, identity), identity));
  let last: { failure: unknown; messageType: string } | undefined;
  let wasOpened = false;
  for (const entry of entries) {
    const { messageType } = entry;
    try {
      const opened = await service.decryptMessage<PlaintextPayload>(entry, senderId, senderDeviceId, { recover, keep: keepMessage });
      wasOpened = true;
      const { payload, identity } = opened;
      const message = buildMessageFromPlaintextPayload(payload, envelope, identity);
      return { success: true, message, receivedMessageType: messageType, identity };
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
export type EditedText = { content: string; editedAt?: string } & Passage;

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
): Promise<({ success: true } & EditedText) | UnreadEdit> {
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
  const checked = ({ correctedAt, editedAt = correctedAt, ...payload }: PlaintextPayload, identity: string): EditedText => {
    if (!isMeantFor(payload, { ...payload, ...place })) throw new E2EError('The edit was written for another message', 'DECRYPTION_FAILED');
    // Handed over as an edit, the message's first text would undo what its writer has corrected.
    if ((payload.id || editedAt) && typeof editedAt !== 'string') throw new E2EError('A message is no edit', 'DECRYPTION_FAILED');
    if (typeof payload.content !== 'string') throw new E2EError('An edit has a text', 'DECRYPTION_FAILED');
    // Nobody hands on somebody else's.
    const hands = handsOf({ ...payload, writtenBy: undefined }, identity);
    return { content: payload.content, editedAt, hands, readers: passageOf(payload.metadata).readers };
  };
  let wasOpened = false;
  try {
    const keepText: Keep<PlaintextPayload> | undefined = keep && ((payload, identity) => keep(checked(payload, identity), identity));
    const opened = await service.decryptMessage<PlaintextPayload>(entry, senderId, senderDeviceId, { keep: keepText });
    wasOpened = true;
    return { success: true, ...checked(opened.payload, opened.identity) };
  } catch (failure) {
    const isOpen = wasOpened || failure instanceof SyntaxError;
    return { success: false, error: reason(failure), why: isOpen ? 'no edit' : isUndecipherable(failure) ? 'not for here' : 'later' };
  }
}

/** An edit that has nothing to say, one that its writer has to send again, or one that this device can't take in just now. */
type UnreadEdit = { success: false; error: string; why: 'no edit' | 'not for here' | 'later' };

/** Everything else is the fault of this device's storage, or of its connection. */
const isUndecipherable = (failure: unknown) => failure instanceof E2EError && failure.cause instanceof ProtocolError;
