import type { ChatMedia } from '@/chat/chat-message';
import type { ForwardContext } from '@/chat/forward-context';
import type { OwnFields, SpecialKind } from '@/chat/message-kinds';
import type { ComposerReplyContext } from '@/chat/store/chat-state';
import type { SendMessageInput } from '@/messaging/outgoing/message-input';
import type { SendOutcome } from '@/messaging/outgoing/outbox';
import type { LocationData } from '@/messaging/places/location-service';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';

/** What only its kind of message carries, such as a place. */
export type Special = { type: SpecialKind } & OwnFields;

export const placeMessage = (place: LocationData, locationType = 'static') =>
  ({ type: 'location', locationData: { ...place }, locationType }) satisfies Special;

/** What somebody has sent, as it was at that moment, and to whom. */
export type SendSnapshot = {
  composerKey: string;
  conversations: { id: string }[];
  text: string;
  media?: ChatMedia[];
  /** the text goes with it */
  special?: Special | null;
  /** the message that is answered; only one conversation has it */
  replyInfo?: ComposerReplyContext | null;
  /** a message that goes before the text */
  forwarded?: ForwardContext | null;
  /** stored with each message */
  messageMetadata?: Record<string, unknown> | null;
};

/** In how many conversations everything has arrived at the server, has to wait for a connection, or was refused. */
export type SendProgress = { count: number; sent: number; waiting: number; failed: number };

type Send = (input: SendMessageInput) => Promise<SendOutcome>;

/** Some of the conversations have the message, others haven't. */
class PartialSendError extends Error {
  override readonly name = 'PartialSendError';
}

function messagesFor(conversationId: string, snapshot: SendSnapshot): SendMessageInput[] {
  const { composerKey, conversations, text, media = [], special, forwarded, messageMetadata } = snapshot;
  const isMultiSend = conversations.length > 1;
  const kept = messageMetadata && { messageMetadata };
  const forwardId = forwarded ? newId() : undefined;
  const messages: SendMessageInput[] = [];
  if (forwarded) {
    const { forwardCount: _, ...message } = forwarded;
    const metadata = { composerKey, isForward: true, ...kept };
    messages.push({ ...message, content: message.content ?? undefined, id: forwardId, conversationId, metadata, forwarded });
  }
  const metadata = { ...(isMultiSend ? { isMultiSend, originalComposerKey: composerKey } : { composerKey }), ...kept };
  const replyInfo = isMultiSend ? null : (snapshot.replyInfo ?? null);
  const rest = { conversationId, metadata, follows: forwardId };
  if (special) messages.push({ ...rest, ...special, content: text, replyInfo });
  // It has the text beside it and takes no attachments along.
  if (media.length) messages.push({ ...rest, type: 'media', content: special ? '' : text, replyInfo: special ? null : replyInfo, media });
  else if (text && !special) messages.push({ ...rest, type: 'text', content: text, replyInfo, media });
  return messages;
}

/**
 * Hands everything over at once, so that nothing is lost when the app is closed now and no conversation waits for another. The message
 * service keeps the order within each.
 */
export async function sendToEach(snapshot: SendSnapshot, send: Send, onProgress: (progress: SendProgress) => void = () => {}) {
  const count = snapshot.conversations.length;
  const what = snapshot.special ? `${snapshot.special.type} ` : '';
  if (!count) throw new Error('Cannot send: no conversations selected');
  const progress = { count, sent: 0, waiting: 0, failed: 0 };
  let reason: unknown;
  await Promise.all(
    snapshot.conversations.map(async ({ id }) => {
      try {
        const outcomes = await Promise.all(messagesFor(id, snapshot).map(send));
        progress[outcomes.includes('waiting') ? 'waiting' : 'sent']++;
      } catch (failure) {
        reason = failure;
        progress.failed++;
        log.error(`Failed to send ${what}to conversation ${id}:`, failure);
      }
      onProgress({ ...progress });
    }),
  );
  const { failed } = progress;
  if (!failed) return;
  const sent = count - failed;
  if (snapshot.special && count === 1) throw reason;
  if (!sent) throw new Error(`Failed to send ${what}to all ${count} conversations`);
  throw new PartialSendError(`Partial success: sent ${what}to ${sent} conversations, failed for ${failed}`);
}
