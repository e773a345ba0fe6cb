import { createContext, type RefObject, useContext } from 'react';
import type { ChatMessage } from '@/chat/chat-message';
import type { ComposerReplyContext } from '@/chat/store/chat-state';
import type { MentionTextInputHandle } from './mentions/MentionTextInput';
import type { MessageComposerApi } from './message-composer-api';

/** What others do with the text field, and by it with the composer. */
export type ComposerTextInputHandle = MentionTextInputHandle & {
  setReplyTo(context: ComposerReplyContext | null): void;
  retrySendMessage(message: ChatMessage): Promise<void>;
  retryPendingMessages(conversationId: string): Promise<void>;
  closeEmojiPicker(): void;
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
