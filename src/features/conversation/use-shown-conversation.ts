import { useMemo, useRef } from 'react';
import type { ChatConversation, ChatParticipant } from '@/chat/chat-message';
import { isBlocked, ownPlace } from '@/chat/may-write';
import { getParticipantDisplayName } from '@/chat/people-names';
import { getRoleName } from '@/chat/roles';
import { useUser } from '@/chat/store/chat-store';

/** What the boxes show, and what can be done with a message. */
const signatureOf = (conversation: ChatConversation) => {
  const { id, type, canSendMessages, canPinMessages, participants = [] } = conversation;
  const people = participants.map((person) => [person.userId, person.status, getParticipantDisplayName(person), getRoleName(person)]);
  return JSON.stringify([id, type, canSendMessages, canPinMessages, isBlocked(conversation), people]);
};

/** Whoever was removed may have no place any more, as if it had yet to come. Rules read it as that of somebody who has left. */
function withFarewell(conversation: ChatConversation, userId = ''): ChatConversation {
  if (ownPlace(conversation, userId)) return conversation;
  const own = { userId, status: 'left' } as ChatParticipant;
  return { ...conversation, participants: [...(conversation.participants ?? []), own] };
}

/**
 * The conversation for the message boxes: the same object until something changes that they show, or that is offered there. Its own row
 * changes with every message and its participants' rows with every read receipt, and no box must render again for that.
 */
export function useShownConversation(conversation: ChatConversation, hasLeft: boolean): ChatConversation {
  const userId = useUser()?.id;
  const current = useMemo(() => (hasLeft ? withFarewell(conversation, userId) : conversation), [conversation, hasLeft, userId]);
  const signature = useMemo(() => signatureOf(current), [current]);
  const shown = useRef({ signature, conversation: current });
  if (shown.current.signature !== signature) shown.current = { signature, conversation: current };
  return shown.current.conversation;
}
