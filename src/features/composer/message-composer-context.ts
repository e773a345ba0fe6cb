import { createContext, type RefObject, useContext } from 'react';
import type { ComposerTextInputHandle } from './parts/MessageComposerTextInput';
import type { MessageComposerApi } from './use-message-composer';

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
