import type { RefObject } from 'react';
import { create } from 'zustand';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import type { MessageInputHandle } from '@/chat/message-input-handle';
import type { Opening } from '@/platform/motion/hold-and-pull';

/** The message whose actions are shown, and how it looked in the list. */
export type Lifted = Opening & {
  /** as it was then */
  message: ChatMessage;
  conversation: ChatConversation;
  isFirstInSequence: boolean;
  isLastInSequence: boolean;
  composerRef?: RefObject<MessageInputHandle | null>;
};

/** There is one at a time. Only it and what is shown of it are drawn when it changes. */
type State = { lifted: Lifted | null /** the part of the window in which messages are seen */; frame: { top: number; bottom: number } };
export const useLiftedMessage = create<State>(() => ({ lifted: null, frame: { top: 0, bottom: 0 } }));

export const liftMessage = (lifted: Lifted) => useLiftedMessage.setState({ lifted });
export const closePortalAnimation = () => useLiftedMessage.setState({ lifted: null });

/** Whether the message's place is empty, since its copy stands above the conversation. */
export const useIsLifted = (messageId: string) =>
  useLiftedMessage(({ lifted }) => lifted !== null && !lifted.pointer && lifted.message.id === messageId);
