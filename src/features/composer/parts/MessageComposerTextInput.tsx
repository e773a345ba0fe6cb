import { useImperativeHandle, useRef } from 'react';
import { StyleSheet, useWindowDimensions } from 'react-native';
import { usePane } from '@/platform/screen/screen-size';
import { useTheme } from '@/ui/design';
import { MentionTextInput, type MentionTextInputHandle } from '../mentions/MentionTextInput';
import { useMessageComposerContext } from '../message-composer-context';

const MAX_HEIGHT = 200;

type Props = {
  placeholder?: string;
  /** The text has changed and says something. */
  onTypingStart?: () => void;
  /** The text has changed and says nothing any more. */
  onTypingStop?: () => void;
  /** the Enter key, where it doesn't make a line */
  onEnter?: () => void;
  /** A key that may be for something else than the text; true when it was. */
  onKey?: (key: string) => boolean;
  /** The letters between an "@" and the cursor have changed; '' for none. */
  setMentionKeyword?: (keyword: string) => void;
  onFocus?: () => void;
  /** The person has left the field, with this text in it. */
  onEndEditing?: (text: string) => void;
};

export function MessageComposerTextInput({ placeholder, onTypingStart, onTypingStop, ...on }: Props) {
  const { composer, textInputRef } = useMessageComposerContext();
  const { text, setText, isMultiConversation, conversationCount, displayName } = composer;
  const { colors } = useTheme();
  // On a phone that lies on its side the keyboard leaves less.
  const maxHeight = Math.min(MAX_HEIGHT, useWindowDimensions().height * 0.3);
  const field = useRef<MentionTextInputHandle>(null);
  useImperativeHandle(textInputRef, () => ({
    ...(field.current as MentionTextInputHandle),
    setReplyTo: composer.setReplyContext,
    retrySendMessage: composer.retryMessage,
    retryPendingMessages: composer.retryPendingMessages,
    closeEmojiPicker: () => composer.setShowEmojiPicker(false),
  }));

  const others = isMultiConversation ? `${conversationCount} conversations` : displayName;
  const hint = placeholder ?? `Message ${others}`;
  return (
    <MentionTextInput
      {...on}
      inputRef={field}
      aria-label={hint || 'Message'}
      value={text}
      onChangeText={setText}
      onType={(written) => {
        if (written.trim()) onTypingStart?.();
        else onTypingStop?.();
      }}
      // Who opens a conversation beside the list wants to write in it.
      isEntry={usePane() === 'beside'}
      placeholder={hint}
      placeholderTextColor={colors.figure_secondary}
      // In the system's text size the field would cover the message that is answered.
      allowFontScaling={false}
      style={[styles.field, { maxHeight, color: colors.figure_gray }]}
    />
  );
}

const styles = StyleSheet.create({
  field: {
    paddingVertical: 10,
    paddingHorizontal: 0,
    fontFamily: 'Quelt-Regular',
    fontSize: 17,
    lineHeight: 24,
    letterSpacing: 0.1,
    textAlignVertical: 'top',
    // The caret shows the focus.
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
});
