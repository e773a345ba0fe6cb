import type { ChatMedia } from '@/chat/chat-message';
import type { ForwardContext } from '@/chat/forward-context';
import type { ComposerReplyContext } from '@/chat/store/chat-state';
import type { SendMessageInput } from '@/messaging/outgoing/message-input';
import type { SendOutcome } from '@/messaging/outgoing/outbox';
import type { LocationData } from '@/messaging/places/location-service';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';

/** What somebody has sent, as it was at that moment, and to whom. */
export type SendSnapshot = {
  composerKey: string;
  conversations: { id: string }[];
  text: string;
  media?: ChatMedia[];
  /** a place, which the text goes with */
  place?: LocationData | null;
  locationType?: string;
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
  const { composerKey, conversations, text, media = [], place, locationType = 'static', forwarded, messageMetadata } = snapshot;
  const isMultiSend = conversations.length > 1;
  const kept = messageMetadata && { messageMetadata };
  const forwardId = forwarded ? newId() : undefined;
  const messages: SendMessageInput[] = [];
  if (forwarded) {
    const { forwardCount, ...message } = forwarded;
    const type = message.locationData ? 'location' : message.media.length ? 'media' : 'text';
    const metadata = { composerKey, isForward: true, ...kept };
    messages.push({ ...message, content: message.content ?? undefined, id: forwardId, conversationId, type, metadata });
  }
  const metadata = { ...(isMultiSend ? { isMultiSend, originalComposerKey: composerKey } : { composerKey }), ...kept };
  const replyInfo = isMultiSend ? null : (snapshot.replyInfo ?? null);
  const rest = { conversationId, metadata, follows: forwardId };
  if (place) messages.push({ ...rest, type: 'location', content: text, replyInfo, locationData: { ...place }, locationType });
  // A place has the text beside it and takes no attachments along.
  if (media.length) messages.push({ ...rest, type: 'media', content: place ? '' : text, replyInfo: place ? null : replyInfo, media });
  else if (text && !place) messages.push({ ...rest, type: 'text', content: text, replyInfo, media });
  return messages;
}

/**
 * Hands everything over at once, so that nothing is lost when the app is closed now and no conversation waits for another. The message
 * service keeps the order within each.
 */
export async function sendToEach(snapshot: SendSnapshot, send: Send, onProgress: (progress: SendProgress) => void = () => {}) {
  const count = snapshot.conversations.length;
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
        log.error(snapshot.place ? `Failed to send location to conversation ${id}:` : `Failed to send to conversation ${id}:`, failure);
      }
      onProgress({ ...progress });
    }),
  );
  const { failed } = progress;
  if (!failed) return;
  const sent = count - failed;
  if (snapshot.place) {
    if (count === 1) throw reason;
    if (!sent) throw new Error(`Failed to send location to all ${count} conversations`);
    throw new PartialSendError(`Partial success: sent location to ${sent} conversations, failed for ${failed}`);
  }
  if (!sent) throw new Error(`Failed to send to all ${count} conversations`);
  throw new PartialSendError(`Partial success: sent to ${sent} conversations, failed for ${failed}`);
}
