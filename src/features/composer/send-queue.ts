import type { ChatMedia } from '@/chat/chat-message';
import type { ComposerReplyContext } from '@/chat/chat-state';
import type { SendMessageInput } from '@/messaging/outgoing/new-message';
import type { LocationData } from '@/messaging/places/location-service';
import { log } from '@/platform/log';

/** What somebody has sent, as it was at that moment, and to whom. */
export type SendSnapshot = {
  composerKey: string;
  conversations: { id: string }[];
  text: string;
  media?: ChatMedia[];
  /** a place, which goes alone */
  place?: LocationData;
  /** the message that is answered; only one conversation has it */
  replyInfo?: ComposerReplyContext | null;
};

type Send = (input: SendMessageInput) => Promise<void>;

/** Some of the conversations have the message, others haven't. */
class PartialSendError extends Error {
  override readonly name = 'PartialSendError';
}

export async function sendToEach(
  { composerKey, conversations, text, media = [], place, replyInfo = null }: SendSnapshot,
  send: Send,
  onHandedOver = () => {},
) {
  const count = conversations.length;
  const metadata = count > 1 ? { isMultiSend: true, originalComposerKey: composerKey } : { composerKey };
  let failures = 0;
  for (const [index, { id }] of conversations.entries()) {
    const type = place ? 'location' : media.length ? 'media' : 'text';
    const where = place && { locationData: { ...place }, locationType: 'static' };
    const sending = send({ conversationId: id, content: text, type, replyInfo: count > 1 ? null : replyInfo, media, ...where, metadata });
    if (index === count - 1) onHandedOver();
    await sending.catch((failure) => {
      failures++;
      log.error(`Failed to send to conversation ${id}:`, failure);
      if (place && count === 1) throw failure;
    });
  }
  const what = place ? 'location ' : '';
  if (failures === count) throw new Error(`Failed to send ${what}to all ${count} conversations`);
  if (failures) throw new PartialSendError(`Partial success: sent ${what}to ${count - failures} conversations, failed for ${failures}`);
}

/**
 * Hands snapshots to the message service one after the other. The next one's turn comes as soon as the service has all of the last,
 * not when it has left: the service keeps the order, and whoever writes on wants to see the text at once.
 */
export function createSendQueue() {
  let last = Promise.resolve();
  return async (snapshot: SendSnapshot, send: Send): Promise<void> => {
    const turn = last;
    let endTurn = () => {};
    last = new Promise((done) => {
      endTurn = done;
    });
    await turn;
    await sendToEach(snapshot, send, endTurn).catch((failure) => {
      log.error('Queued message send failed:', failure);
      throw failure;
    });
  };
}
