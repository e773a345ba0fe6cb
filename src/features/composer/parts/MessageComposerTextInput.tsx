import { useImperativeHandle, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { StyleSheet, type TextInput, type TextInputSelectionChangeEvent, useWindowDimensions } from 'react-native';
import { useEntry } from '@/platform/focus/focus-scope';
import { GrowingTextInput } from '@/platform/screen/growing-text-input';
import { keyboard } from '@/platform/screen/keyboard';
import { usePane } from '@/platform/screen/screen-size';
import { useTheme } from '@/ui/design';
import { deleteBefore, insertAt, keywordAt, mention, piecesOf, readable, typed, type Written } from '../mentions/mention-text';
import { useMessageComposerContext } from '../message-composer-context';

const REOPEN_MS = 50;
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
  onMentionKeyword?: (keyword: string) => void;
  onFocus?: () => void;
  /** The person has left the field, with this text in it. */
  onEndEditing?: (text: string) => void;
};

export function MessageComposerTextInput({ placeholder, onTypingStart, onTypingStop, onMentionKeyword, onEndEditing, ...on }: Props) {
  const { composer, textInputRef } = useMessageComposerContext();
  const { text, setText, isMultiConversation, conversationCount, displayName } = composer;
  const { colors } = useTheme();
  // On a phone that lies on its side the keyboard leaves less.
  const maxHeight = Math.min(MAX_HEIGHT, useWindowDimensions().height * 0.3);
  const field = useRef<TextInput>(null);
  // Beside the list of chats there is nothing else to do with it.
  useEntry(field, usePane() === 'beside');
  /** the newest text, which may not be drawn yet, and the cursor in what can be read of it */
  const written = useRef<Written>({ value: '', cursor: 0 });
  const [selection, setSelection] = useState<{ start: number; end: number }>();
  const pieces = useMemo(
    () => piecesOf(text).map(({ text, mark }) => ({ text, color: mark && colors.primary_accent_blue })),
    [text, colors],
  );
  const shown = useMemo(() => pieces.reduce((all, piece) => all + piece.text, ''), [pieces]);

  useLayoutEffect(() => {
    // Somebody else has filled the field.
    if (text !== written.current.value) written.current = { value: text, cursor: shown.length };
  }, [text, shown]);

  const tellKeyword = () => onMentionKeyword?.(keywordAt(written.current.value, written.current.cursor));
  const write = (next: Written) => {
    written.current = next;
    setText(next.value);
    tellKeyword();
  };
  /** Writes what the field doesn't show yet. */
  const writeFor = (next: Written) => {
    write(next);
    // The field has to have the new text first. Who types on at once is further already.
    setTimeout(() => written.current.value === next.value && setSelection({ start: next.cursor, end: next.cursor }));
  };

  useImperativeHandle(textInputRef, () => ({
    focus: () => field.current?.focus(),
    blur: () => field.current?.blur(),
    isFocused: () => field.current?.isFocused() ?? false,
    keyboardOpen() {
      if (!field.current?.isFocused()) return field.current?.focus();
      // What is typed while the field is left would be lost.
      if (!keyboard.isOnScreen) return;
      field.current.blur();
      setTimeout(() => field.current?.focus(), REOPEN_MS);
    },
    insertText: (added) => writeFor(insertAt(written.current.value, written.current.cursor, added)),
    deleteCharacter: () => writeFor(deleteBefore(written.current.value, written.current.cursor)),
    insertMention: (user) => writeFor(mention(written.current.value, written.current.cursor, user)),
    getCursorPosition: () => written.current.cursor,
  }));

  const others = isMultiConversation ? `${conversationCount} conversations` : displayName;
  const hint = placeholder ?? `Message ${others}`;
  return (
    <GrowingTextInput
      ref={field}
      aria-label={hint || 'Message'}
      value={shown}
      pieces={pieces}
      onChangeText={(next) => {
        const change = typed(written.current.value, next, written.current.cursor);
        // A mention goes as a whole, and the field still shows the rest of it.
        if (readable(change.value) === next) write(change);
        else writeFor(change);
        if (next.trim()) onTypingStart?.();
        else onTypingStop?.();
      }}
      {...on}
      onBlur={() => {
        onMentionKeyword?.('');
        onEndEditing?.(written.current.value);
      }}
      selection={selection}
      onSelectionChange={({ nativeEvent }: TextInputSelectionChangeEvent) => {
        written.current = { ...written.current, cursor: nativeEvent.selection.start };
        tellKeyword();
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
