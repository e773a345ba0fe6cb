import type { ChatMessage } from './chat-message';

/** A moving picture that somebody has picked. */
export type GifItem = { id: string; url: string; previewUrl: string; title: string; width: number; height: number; duration: number };

/** What screens and messages ask of the composer below them. */
export type MessageInputHandle = {
  focus(): void;
  blur(): void;
  isFocused(): boolean;
  /** Raises the keyboard, also while the field has the focus already. */
  keyboardOpen(): void;
  /** Writes at the cursor. */
  insertText(text: string): void;
  /** in what can be read of the text */
  getCursorPosition(): number;
  closeEmojiPicker(): void;
  handleEmojiSelect(emoji: string): void;
  /** Sends it at once, with all that is in the composer. */
  handleGifSelected(gif: GifItem): void;
  /** Takes away what stands before the cursor. */
  handleDeleteCharacter(): void;
  retrySendMessage(message: ChatMessage): Promise<void>;
  retryPendingMessages(conversationId: string): Promise<void>;
};
