import { log } from '@/platform/basics/log';
import type { ChatMessage } from './chat-message';
import { newestFirst, timeOf } from './message-order';

function isMessage(entry: unknown): entry is ChatMessage {
  if (typeof entry !== 'object' || entry === null) return false;
  const { id, createdAt, senderId, conversationId } = entry as Record<string, unknown>;
  return (
    typeof id === 'string' && id !== '' && createdAt !== undefined && typeof senderId === 'string' && typeof conversationId === 'string'
  );
}

function valid(list: ChatMessage[], name: string): ChatMessage[] {
  return list.filter((entry, index) => {
    if (isMessage(entry)) return true;
    log.warn(`[mergeMessages] Invalid message in ${name} array at index`, index);
    return false;
  });
}

// Both, since an edit changes `updatedAt` alone.
const changedAt = (message: ChatMessage) => Math.max(timeOf(message.statusUpdatedAt), timeOf(message.updatedAt));

/** Receipts are only ever added, so more of them mean a newer copy; then the time of the last change decides. */
function isNewer(incoming: ChatMessage, held: ChatMessage): boolean {
  const receipts = (incoming.readReceipts?.length ?? 0) - (held.readReceipts?.length ?? 0);
  if (receipts) return receipts > 0;
  const before = changedAt(held);
  return before > 0 && changedAt(incoming) > before;
}

/** The one rule for joining lists of messages: each message once, in its newest copy, newest message first. */
export function mergeMessages(held: ChatMessage[], incoming: ChatMessage[]): ChatMessage[] {
  const merged = new Map(valid(held, 'base').map((message) => [message.id, message]));
  for (const message of valid(incoming, 'incoming')) {
    const known = merged.get(message.id);
    if (!known || isNewer(message, known)) merged.set(message.id, message);
  }
  return [...merged.values()].sort(newestFirst);
}
