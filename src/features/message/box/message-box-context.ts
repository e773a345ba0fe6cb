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
  /** Whether the sender has to be told from others. */
  showsSender: boolean;
  isDeleted: boolean;
  hasMedia: boolean;
  hasLinks: boolean;
  /** of a text that is nothing but a few emojis; 0 for any other */
  emojiCount: number;
  /** how far an own message has come */
  status: DeliveryStatus | null;
  /** the whole message as a screen reader says it */
  sentence: string;
  /** It is the copy that stands above the conversation. */
  isInPortal: boolean;
  /** It is there to be read: nothing opens from it, and it can't be answered. */
  isStill: boolean;
  composerRef?: RefObject<MessageInputHandle | null>;
};

/** Apart from the rest, so that a message whose neighbours change doesn't draw its text anew. */
export type SequenceContextValue = { isFirstInSequence: boolean; isLastInSequence: boolean };

export const MessageBoxContext = createContext<MessageBoxContextValue | null>(null);
export const SequenceContext = createContext<SequenceContextValue>({ isFirstInSequence: false, isLastInSequence: true });

export function useMessageBoxContext(): MessageBoxContextValue {
  const value = useContext(MessageBoxContext);
  if (!value) throw new Error('MessageBox compound components must be used within MessageBox.Provider');
  return value;
}

export const useSequence = () => useContext(SequenceContext);
