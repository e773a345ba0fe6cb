import { useMemo, useRef } from 'react';
import type { ChatConversation } from '@/chat/chat-message';
import { getParticipantDisplayName } from '@/chat/people-names';

const signatureOf = ({ id, type, participants = [] }: ChatConversation) =>
  JSON.stringify([id, type, participants.map((person) => [person.userId, person.status, getParticipantDisplayName(person)])]);

/**
 * The conversation as far as messages show it. Its row changes with every message and its people's rows whenever somebody reads; the
 * messages that stand there already must not be drawn again for that.
 */
export function useShownConversation(conversation: ChatConversation): ChatConversation {
  const signature = useMemo(() => signatureOf(conversation), [conversation]);
  const shown = useRef({ signature, conversation });
  if (shown.current.signature !== signature) shown.current = { signature, conversation };
  return shown.current.conversation;
}
