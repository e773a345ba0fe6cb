import { useMemo, useRef } from 'react';
import type { ChatConversation } from '@/chat/chat-message';
import { getParticipantDisplayName } from '@/chat/people-names';

const signatureOf = ({ id, type, participants = [] }: ChatConversation) =>
  JSON.stringify([id, type, participants.map((person) => [person.userId, person.status, getParticipantDisplayName(person)])]);

/**
 * The conversation for the message boxes: the same object until something changes that they show. Its own row changes with every message
 * and its participants' rows with every read receipt, and no box must render again for that.
 */
export function useShownConversation(conversation: ChatConversation): ChatConversation {
  const signature = useMemo(() => signatureOf(conversation), [conversation]);
  const shown = useRef({ signature, conversation });
  if (shown.current.signature !== signature) shown.current = { signature, conversation };
  return shown.current.conversation;
}
