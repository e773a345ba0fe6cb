import type { RefObject } from 'react';
import { create } from 'zustand';
import type { ChatMessage } from '@/chat/chat-message';
import type { MessageInputHandle } from '@/chat/message-input-handle';
import type { Opening } from '@/platform/motion/hold-and-pull';

/** The message whose actions are shown, and how it looked in the list. */
export type Lifted = Opening & {
  /** as it was then */
  message: ChatMessage;
  isFirstInSequence: boolean;
  isLastInSequence: boolean;
  composerRef?: RefObject<MessageInputHandle | null>;
};

type MessageGestureState = {
  lifted: Lifted | null;
  /** the part of the window in which messages are seen */
  frame: { top: number; bottom: number };
};

/** A store of its own, since only one message is lifted at a time: all other messages don't render when that changes. */
export const useLiftedMessage = create<MessageGestureState>(() => ({ lifted: null, frame: { top: 0, bottom: 0 } }));

export const liftMessage = (lifted: Lifted) => useLiftedMessage.setState({ lifted });
export const closePortalAnimation = () => useLiftedMessage.setState({ lifted: null });

/** Whether the message is hidden in the list, because its copy is shown above the conversation. With a mouse there is no copy. */
export const useIsLifted = (messageId: string) =>
  useLiftedMessage(({ lifted }) => lifted !== null && !lifted.pointer && lifted.message.id === messageId);
