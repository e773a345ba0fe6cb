import type { ChatMessage } from './chat-message';

/** What screens and messages ask of the composer below them. */
export type MessageInputHandle = {
  /** Raises the keyboard, also while the field has the focus already. */
  keyboardOpen(): void;
  closeEmojiPicker(): void;
  retrySendMessage(message: ChatMessage): Promise<void>;
  /** Sends again what the conversation still has to send. */
  retryPendingMessages(conversationId: string): Promise<void>;
};
