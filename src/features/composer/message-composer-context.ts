import { createContext, type RefObject, useContext } from 'react';
import type { MessageComposerApi } from './message-composer-api';

/** What others do with the text field. */
export type ComposerTextInputHandle = {
  focus(): void;
  blur(): void;
  isFocused(): boolean;
  /** Raises the keyboard, also while the field has the focus already. */
  keyboardOpen(): void;
  /** Writes at the cursor. */
  insertText(text: string): void;
  /** Takes away what stands before the cursor. */
  deleteCharacter(): void;
  /** Turns the "@" before the cursor, with the letters after it, into a mention. */
  insertMention(user: { id: string; name: string }): void;
  /** in what can be read of the text */
  getCursorPosition(): number;
};

type MessageComposerContextValue = {
  composer: MessageComposerApi;
  textInputRef?: RefObject<ComposerTextInputHandle | null>;
};

export const MessageComposerContext = createContext<MessageComposerContextValue | null>(null);

export function useMessageComposerContext(): MessageComposerContextValue {
  const value = useContext(MessageComposerContext);
  if (!value) throw new Error('MessageComposer compound components must be used within MessageComposer.Provider');
  return value;
}
