import type { ChatMessage } from '@/chat/chat-message';
import type { OwnDevice } from '@/device/own-device';
import { groupBy } from '@/platform/basics/group-by';
import { log } from '@/platform/basics/log';

/** Marks the person's messages as read that others read while this device heard nothing of it. Ends with the returned function. */
export function followReceiptRows(device: OwnDevice, conversationId: string): () => void {
  const subscription = new AbortController();
  const onChange = () => showReaders(device, conversationId);
  const options = { tables: ['message_read_receipts'], signal: subscription.signal, throttleMs: 100 };
  device.instance.powerSync.onChange({ onChange }, options);
  void onChange();
  return () => subscription.abort();
}

/** To be called for new messages too: of those from another device of the person the readers may have come first. */
export const showReaders = (device: OwnDevice, conversationId: string, among = device.store.getState().messages[conversationId] ?? []) =>
  mark(device, conversationId, among).catch((failure) => log.warn('[Messages] Read marks may be missing on the screen:', failure));

async function mark({ messages: stored, store, userId }: OwnDevice, conversationId: string, among: ChatMessage[]) {
  const own = among.filter(({ senderId }) => senderId === userId);
  if (!own.length) return;
  const rows = groupBy(await stored.getReceipts(own.map(({ id }) => id)), ({ messageId }) => messageId);
  const { messages, setMessages } = store.getState();
  const window = messages[conversationId] ?? [];
  const marked = window.map((message) => {
    const shown = message.readReceipts ?? [];
    const news = rows(message.id).filter((row) => !shown.some((receipt) => receipt.userId === row.userId));
    return news.length ? { ...message, readReceipts: [...shown, ...news] } : message;
  });
  if (marked.some((message, at) => message !== window[at])) setMessages(conversationId, marked);
}
