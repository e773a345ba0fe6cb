/*
 * Shares a conversation, the reader's id and the contact flag with the components below the
 * provider, which read them through the hook.
 */
import { createContext, type ReactNode, useContext, useMemo } from 'react';
import type { ChatConversation } from '@/chat/chat-message';

export type ConversationInfoContextValue = {
  conversation: ChatConversation;
  currentUserId: string;
  /** whether the other one is a contact of the person; in a group, whether anybody is */
  isContactSynced: boolean;
};

/**
 * `null` means that there is no provider above, which the hook turns into an error.
 */
const ConversationInfoContext = createContext<ConversationInfoContextValue | null>(null);

export function useConversationInfoContext(): ConversationInfoContextValue {
  const value = useContext(ConversationInfoContext);
  if (!value) throw new Error('ConversationInfo compound components must be used within ConversationInfo.Provider');
  return value;
}

type Props = ConversationInfoContextValue & { children: ReactNode };

export function ConversationInfoProvider({ conversation, currentUserId, isContactSynced, children }: Props) {
  // Stays the same object while the three values do, so a new render of the parent alone doesn't
  // draw the readers again.
  const value = useMemo(() => ({ conversation, currentUserId, isContactSynced }), [conversation, currentUserId, isContactSynced]);
  return <ConversationInfoContext value={value}>{children}</ConversationInfoContext>;
}
