import { useMemo } from 'react';
import type { ChatConversation, ChatMessage, ChatParticipant } from './chat-message';

export type DeliveryStatus = 'failed' | 'sending' | 'sent' | 'delivered' | 'read';

type Input = { message: ChatMessage; conversation?: Pick<ChatConversation, 'type' | 'participants'> };

/** Active members without the writer, and without those who joined after the message: they never get it. */
const readersOf = ({ senderId, createdAt }: ChatMessage, participants: ChatParticipant[]) =>
  participants.filter(({ userId, status, joinedAt }) => status === 'active' && userId !== senderId && (joinedAt ?? '') <= createdAt);

/** How far an own message has come. In a group it is read when everybody else has read it. */
export function messageStatus({ message, conversation }: Input): DeliveryStatus | null {
  const { status, deliveredAt, readReceipts = [] } = message;
  // Deleted before it had left, it waits for nothing any more.
  if (status === 'failed' || status === 'sending') return message.deletedAt ? null : status;
  if (!readReceipts.length) return deliveredAt ? 'delivered' : 'sent';
  if (!conversation) return null;
  if (conversation.type === 'direct') return 'read';
  const { participants = [] } = conversation;
  const hasRead = new Set(readReceipts.map(({ userId }) => userId));
  return participants.length && readersOf(message, participants).every(({ userId }) => hasRead.has(userId)) ? 'read' : 'delivered';
}

export function useMessageStatus({ message, conversation }: Input) {
  return useMemo(() => messageStatus({ message, conversation }), [message, conversation]);
}
