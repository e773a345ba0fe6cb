import { useEffect, useImperativeHandle, useRef, useState } from 'react';
import { StyleSheet, type TextInput, type TextInputSelectionChangeEvent, useWindowDimensions } from 'react-native';
import { GrowingTextInput } from '@/platform/growing-text-input';
import { useTheme } from '@/ui/design';
import { useMessageComposerContext } from './message-composer-context';

const REOPEN_MS = 50;
const MAX_HEIGHT = 200;

export type ComposerTextInputHandle = {
  focus(): void;
  blur(): void;
  isFocused(): boolean;
  /** Raises the keyboard, also while the field has the focus already. */
  keyboardOpen(): void;
  /** Writes at the cursor. */
  insertText(text: string): void;
  getCursorPosition(): number;
};

type Props = {
  placeholder?: string;
  /** The text has changed and says something. */
  onTypingStart?: () => void;
  /** The text has changed and says nothing any more. */
  onTypingStop?: () => void;
  /** the Enter key, where it doesn't make a line */
  onEnter?: () => void;
};

export function MessageComposerTextInput({ placeholder, onTypingStart, onTypingStop, onEnter }: Props) {
  const { composer, textInputRef } = useMessageComposerContext();
  const { text, setText, isMultiConversation, conversationCount, displayName } = composer;
  const { colors } = useTheme();
  // On a phone that lies on its side the keyboard leaves less.
  const maxHeight = Math.min(MAX_HEIGHT, useWindowDimensions().height * 0.3);
  const field = useRef<TextInput>(null);
  const cursor = useRef(0);
  const [selection, setSelection] = useState<{ start: number; end: number }>();

  const { length } = text;
  useEffect(() => {
    if (!cursor.current || cursor.current > length) cursor.current = length;
  }, [length]);

  useImperativeHandle(textInputRef, () => ({
    focus: () => field.current?.focus(),
    blur: () => field.current?.blur(),
    isFocused: () => field.current?.isFocused() ?? false,
    keyboardOpen() {
      if (!field.current?.isFocused()) return field.current?.focus();
      field.current.blur();
      setTimeout(() => field.current?.focus(), REOPEN_MS);
    },
    insertText(inserted) {
      const at = cursor.current;
      const end = at + inserted.length;
      setText(text.slice(0, at) + inserted + text.slice(at));
      cursor.current = end;
      // The field has to have the new text first.
      setTimeout(() => setSelection({ start: end, end }));
    },
    getCursorPosition: () => cursor.current,
  }));

  const others = isMultiConversation ? `${conversationCount} conversations` : displayName;
  const hint = placeholder ?? `Message ${others}`;
  return (
    <GrowingTextInput
      ref={field}
      aria-label={hint || 'Message'}
      value={text}
      onChangeText={(next) => {
        setText(next);
        if (next.trim()) onTypingStart?.();
        else onTypingStop?.();
      }}
      onEnter={onEnter}
      selection={selection}
      onSelectionChange={({ nativeEvent }: TextInputSelectionChangeEvent) => {
        cursor.current = nativeEvent.selection.start;
        if (selection) setSelection(undefined);
      }}
      placeholder={hint}
      placeholderTextColor={colors.figure_secondary}
      // A larger text has the whole screen; here it would hide what is answered.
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
