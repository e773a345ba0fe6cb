import { createContext, type RefObject, useContext } from 'react';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import type { MessageInputHandle } from '@/chat/message-input-handle';
import type { DeliveryStatus } from '@/chat/message-status';

/** What a message's parts know of it. They take no inputs of their own. */
export type MessageBoxContextValue = {
  message: ChatMessage;
  /** the conversation that the message belongs to */
  activeDM?: ChatConversation;
  currentUserId: string;
  isCurrentUserMessage: boolean;
  senderName: string;
  /** Whether the sender's name and initials are shown: for others' messages in groups. */
  showsSender: boolean;
  isDeleted: boolean;
  hasMedia: boolean;
  hasLinks: boolean;
  /** of a text that is nothing but a few emojis; 0 for any other */
  emojiCount: number;
  /** when it came, and when it was written if that was another time */
  times: string;
  /** how far an own message has come */
  status: DeliveryStatus | null;
  /** the whole message as a screen reader says it */
  sentence: string;
  /** It is the copy that is shown above the conversation after a long press. */
  isInPortal: boolean;
  /** It is shown in a thread, where messages can only be read: no menu, no reply. */
  inThread: boolean;
  composerRef?: RefObject<MessageInputHandle | null>;
};

/** A context of its own: when a message's neighbours change, its text doesn't render again. */
export type SequenceContextValue = { isFirstInSequence: boolean; isLastInSequence: boolean };

export const MessageBoxContext = createContext<MessageBoxContextValue | null>(null);
export const SequenceContext = createContext<SequenceContextValue>({ isFirstInSequence: false, isLastInSequence: true });

export function useMessageBoxContext(): MessageBoxContextValue {
  const value = useContext(MessageBoxContext);
  if (!value) throw new Error('MessageBox compound components must be used within MessageBox.Provider');
  return value;
}

export const useSequence = () => useContext(SequenceContext);
