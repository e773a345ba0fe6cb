import type { ChatMessage } from '@/chat/chat-message';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import type { MessageReadReceipt } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import type { Topic } from '@/line/topic-registry';
import { events } from '@/platform/basics/events';
import { groupBy } from '@/platform/basics/group-by';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { singleFlight } from '@/platform/basics/single-flight';
import { textsOf } from '../incoming/payload-shapes';
import { nameIn, showTyping } from './typing';

type MessageRef = Record<'conversationId' | 'messageId', string>;
type Change = (message: ChatMessage) => ChatMessage;
const TOGETHER_MS = 30;
const MOST_EARLY = 1000;

/** At the end of a tunnel hundreds of receipts come at once. They are shown together, since each change of a window draws it anew. */
function changesTogether(store: ChatStoreApi) {
  const waiting: (MessageRef & { change: Change })[] = [];
  const show = () => {
    const changes = groupBy(waiting.splice(0), ({ conversationId, messageId }) => `${conversationId} ${messageId}`);
    const { messages } = store.getState();
    for (const [conversationId, held] of Object.entries(messages)) {
      const changed = held?.map((message) =>
        changes(`${conversationId} ${message.id}`).reduce((current, { change }) => change(current), message),
      );
      if (changed?.some((message, at) => message !== held?.[at])) store.getState().setMessages(conversationId, changed);
    }
  };
  return ({ conversationId, messageId }: MessageRef, change: Change) => {
    if (waiting.push({ conversationId, messageId, change }) === 1) setTimeout(show, TOGETHER_MS);
  };
}

type Delivered = MessageRef & { deliveredAt: string };

/** Those that come while others are being written down are written together. */
function deliveryLog({ messages }: OwnDevice) {
  const waiting: Delivered[] = [];
  const write = singleFlight(async () => {
    for (let next = waiting.splice(0); next.length; next = waiting.splice(0)) await messages.noteDelivered(next);
  });
  return (receipt: Delivered) => {
    waiting.push(receipt);
    return write();
  };
}

/** Who has got and read one's messages, and who is writing. Gives back the function that ends what would otherwise stay on the screen. */
export function followReceipts(topic: Topic, device: OwnDevice): () => void {
  const { store } = device;
  const noteDelivered = deliveryLog(device);
  const change = changesTogether(store);
  /** What was delivered before this device had it: the person wrote it on another one. */
  const early = new Map<string, Delivered>();
  const note = (receipt: Delivered) => {
    const { deliveredAt } = receipt;
    change(receipt, (message) => (message.deliveredAt ? message : { ...message, deliveredAt }));
    return noteDelivered(receipt);
  };
  const stop = events.on('textsStored', ({ userId, messages }) => {
    for (const { id } of userId === device.userId ? messages : []) {
      const receipt = early.get(id);
      early.delete(id);
      if (receipt) void note(receipt).catch((failure) => log.error('A delivery could not be noted:', failure));
    }
  });

  // Delivery is told by this event alone and only once, so it is stored too.
  topic.on('delivery_receipt', async (payload) => {
    const receipt = textsOf(payload, 'conversationId', 'messageId', 'deliveredAt');
    if (!receipt) return;
    early.set(receipt.messageId, receipt);
    await note(receipt);
    if (await device.messages.getMessage(receipt.messageId)) early.delete(receipt.messageId);
    else if (early.size > MOST_EARLY) early.delete([...early.keys()][0] ?? '');
  });

  // The row comes over the sync stream; here it is only shown earlier.
  topic.on('read_receipt', (payload) => {
    const receipt = textsOf(payload, 'conversationId', 'messageId', 'userId', 'readAt');
    if (!receipt) return;
    const shown: MessageReadReceipt = { id: newId(), userName: nameIn(payload) ?? null, ...receipt };
    change(receipt, (message) => {
      const receipts = message.readReceipts ?? [];
      return receipts.some(({ userId }) => userId === receipt.userId) ? message : { ...message, readReceipts: [...receipts, shown] };
    });
  });

  topic.on('typing_indicator', (payload) => {
    const { conversationId, userId } = textsOf(payload, 'conversationId', 'userId') ?? {};
    if (conversationId && userId) showTyping(store, conversationId, userId, payload);
  });

  // Whoever stops while this device hears nothing would go on typing for ever.
  return () => {
    stop();
    const { typingUsers, removeTypingUser } = store.getState();
    for (const [conversationId, people] of Object.entries(typingUsers))
      for (const userId of Object.keys(people)) removeTypingUser(conversationId, userId);
  };
}
