/*
 * Works out the delivery state of an own message from its stored status, delivery time and read
 * receipts, and memoizes it for components.
 */
import { useMemo } from 'react';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';

export type DeliveryStatus = 'failed' | 'sending' | 'sent' | 'delivered' | 'read';

type Input = { message: ChatMessage; conversation?: ChatConversation };

/** How far an own message has come. In a group it is read when everybody else has read it. */
export function messageStatus({ message, conversation }: Input): DeliveryStatus | null {
  const { status, deliveredAt, readReceipts = [] } = message;
  if (status === 'failed' || status === 'sending') return status;
  // Receipts decide, not the stored word: a status of 'read' without one comes out as 'sent' or
  // 'delivered'.
  if (!readReceipts.length) return deliveredAt ? 'delivered' : 'sent';
  if (!conversation) return null;
  if (conversation.type === 'direct') return 'read';
  // Less one for the sender: four active and one who left give 3.
  const others = (conversation.participants ?? []).filter((person) => person.status === 'active').length - 1;
  return readReceipts.length === others ? 'read' : 'sent';
}

export function useMessageStatus({ message, conversation }: Input) {
  return useMemo(() => messageStatus({ message, conversation }), [message, conversation]);
}
