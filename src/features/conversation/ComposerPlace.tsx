/*
 * Keeps the composer's place as a plain view and reports its layout through `onLayout`, so that a
 * parent can learn how much room it takes.
 */
import type { Ref } from 'react';
import { type LayoutChangeEvent, View } from 'react-native';
import type { MessageInputHandle } from '@/features/message/message-input-handle';
import type { ChatConversation } from '@/messaging/chat-message';

type Props = {
  conversation: ChatConversation;
  onSend: () => void;
  onEmojiPickerChange: (isShown: boolean) => void;
  onLayout?: (event: LayoutChangeEvent) => void;
  ref?: Ref<MessageInputHandle>;
};

/** Where people write. */
export const ComposerPlace = ({ onLayout }: Props) => <View onLayout={onLayout} />;
